/** What a customer asks for in a conversation, in the order of the screens. */
export const requirementLabels = {
  product: '产品',
  quantity: '数量',
  specification: '规格',
  targetPrice: '目标价',
  currency: '币种',
  location: '交付地点',
  desiredDate: '期望日期',
  concerns: '顾虑',
} as const;

export type RequirementField = keyof typeof requirementLabels;

export const requirementFields = Object.keys(requirementLabels) as RequirementField[];
