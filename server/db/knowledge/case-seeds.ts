import type { KnowledgeCase } from '../../../shared/knowledge/knowledge-schema.ts';

// The search adds Chinese words to foreign ones ("discount" also looks for 折扣 and 砍价), so a case names
// its subject with those words.
const cases: Omit<KnowledgeCase, 'kind' | 'result' | 'source'>[] = [
  {
    scene: '同行价格更低、客户嫌贵：先比清规格',
    customerSay: '另一家同样的产品便宜不少，你们的价格太高了。',
    blocker: '不知道对方报价的材质、包装、数量和贸易术语是否与我们相同。',
    response:
      '不急着降价，也不贬低同行。请客户说明对方报价的规格和条件，逐项对比。确实有差距时，核算换材料、简化包装或增加数量的方案，让客户选择。',
    reusableLines: [
      'Could you share the specification and trade term behind that offer, so that we compare like with like?',
      'If your budget is fixed, I can check which changes in material or packaging would bring the price closer.',
    ],
  },
  {
    scene: '砍价要折扣：用条件换让步',
    customerSay: '再给点折扣，我今天就下单。',
    blocker: '客户只要求降价，没说数量、付款方式或交期能不能调整。',
    response:
      '先确认价格是不是最后一个障碍，再提出交换条件，例如增加数量、提高订金或放宽交期。能让多少先在内部核实，答应后写明只限本单和有效期。',
    reusableLines: [
      'Is the price the only open point before you can confirm the order?',
      'If you can increase the quantity or adjust the payment terms, I will check what we can do on the price.',
    ],
  },
  {
    scene: '阶梯价加分批交货：先定总量和日期',
    customerSay: '我们全年用量很大，想按大单的价格买，但要分几次发货。',
    blocker: '全年用量只是预计，各批的数量和日期、没有提走的货怎么办都没定。',
    response:
      '把预计用量和确定的订单分开。阶梯价只对应一次确认的总量，并写明每批的数量、日期、付款和最晚提货日。客户只有预计时，先按本次数量报价，再说明到哪一档可以重新核价。',
    reusableLines: [
      'Is this a confirmed total quantity, or your forecast for the year?',
      'Please send me the quantity and date for each delivery, so that I can check the price and the production plan.',
    ],
  },
  {
    scene: '要免费样品：先问用途，再谈费用',
    customerSay: '先寄几个免费样品，合适我们就下大单。',
    blocker: '客户没说要测试什么、何时决定、预计订多少，样品费和运费也没谈。',
    response:
      '先了解测试目的和后续计划。有现货的样品可以申请免样品费、由客户付运费；需要定制的先报样品费。能否在大货中抵扣，核实后写进样品单，不要随口答应。',
    reusableLines: [
      'What would you like to test with the samples, and when do you plan to decide?',
      'Let me check the sample and courier charges, and whether the sample fee can be credited to a later order.',
    ],
  },
  {
    scene: '样品与大货的颜色一致：封样定范围',
    customerSay: '大货的颜色必须和样品一模一样，不能有一点差别。',
    blocker: '没有约定色号、对色光源和允许偏差，而不同材质和批次本来就会有差异。',
    response:
      '不要承诺毫无色差。请客户给出色号或实物色样，约定在什么光源下对色，并封存可接受的最深和最浅样。大货先做一小批颜色样，客户确认后再继续生产。',
    reusableLines: [
      'Please confirm the colour code or send a physical swatch, so that we both work from the same reference.',
      'Small differences between batches can occur, so I suggest we agree on the lightest and darkest acceptable shade.',
    ],
  },
  {
    scene: '对质量没信心：拿证据，不空口保证',
    customerSay: '以前从别家进的货质量很差，我怎么知道你们可靠？',
    blocker: '客户怕再吃一次亏，但没说上次具体坏在哪里。',
    response:
      '先问清上次出了什么问题，再针对这一点给出检测报告、生产照片或验货安排。手里没有的资料不要说有。可以提议先做一张小单，装运前由第三方验货，让客户自己判断。',
    reusableLines: [
      'What went wrong with that order? I would like to check exactly this point for you.',
      'We could discuss a smaller first order with a third-party inspection before shipment.',
    ],
  },
  {
    scene: '大货性能不稳定：按批号查质量原因',
    customerSay: '这批货有的好用，有的用几天就出毛病。',
    blocker: '不良数量、批号和使用条件都不清楚，无法判断是个别产品还是整批的问题。',
    response:
      '请客户先把有问题的货单独放好，发来批号、数量、视频和使用条件，同时查留样和检验记录。告诉客户什么时候答复。原因查清前，不认定责任，也不承诺怎么赔。',
    reusableLines: [
      'Please send the batch numbers, the number of affected pieces and a short video of the problem.',
      'Please keep the affected pieces aside while we check our retained samples and inspection records.',
    ],
  },
  {
    scene: '比较交期：生产和运输分开算',
    customerSay: '别的供应商说两周就能到货，你们为什么要这么久？',
    blocker: '对方说的可能是现货或空运，两边的交期不是从同一天算起。',
    response:
      '问清对方的两周从哪天算、包不包括生产、用什么运输方式。再把我们的样品确认、生产、验货、订舱和运输分段列出。只报工厂确认过的时间，不为抢单先答应。',
    reusableLines: [
      'Does that time include production, or is it for goods already in stock?',
      'I will list our production and transit time separately, so that you can compare both offers fairly.',
    ],
  },
  {
    scene: '催交期、要加急：先保最急的货',
    customerSay: '我们的活动提前了，货必须早点到，能不能加急？',
    blocker: '不知道最晚哪天要到、哪些型号最急，加急费和空运费由谁付也没定。',
    response:
      '先问出真正的最晚到货日和急需数量，再与工厂核对物料和产能。可以考虑先做急用的型号，或者一部分空运、其余海运。日期和费用都核实以后再答复，不口头保证。',
    reusableLines: [
      'What is the latest date you need the goods, and which items are the most urgent?',
      'Let me check with the factory whether part of the order can ship earlier, and what the extra charges would be.',
    ],
  },
  {
    scene: '部分质量争议扣住尾款：分开处理',
    customerSay: '有几箱货有问题，解决之前尾款我不会付。',
    blocker: '只有一部分货有争议，客户却扣住全部尾款，证据和责任也还没核实。',
    response:
      '先表明会认真处理，请客户提供照片、批号和数量，把有争议和没有争议的货分开。请客户先付没有争议的部分，并告诉他调查需要多久。有争议的金额查清后，再书面约定怎么解决。',
    reusableLines: [
      'We take this seriously. Could you send photos, the batch numbers and the exact quantity affected?',
      'While we look into those cartons, could you please arrange the payment for the goods that are not in dispute?',
    ],
  },
  {
    scene: '付款卡在内部审批：补齐资料，约定日期',
    customerSay: '付款申请已经交上去了，财务还在审批，再等等。',
    blocker: '不知道审批卡在谁那里、缺哪份资料、下一个付款日是哪天。',
    response:
      '不催问责任，先帮客户把事情办成：问清审批到哪一步、还缺什么，当天补发发票、合同等资料。约定下次跟进的日期。货款到账前，按合同保留货物或提单。',
    reusableLines: [
      'Does your finance team need any other document from us to complete the approval?',
      'When is your next payment date? I would like to plan the shipment around it.',
    ],
  },
  {
    scene: '要独家代理：先试销，再谈授权',
    customerSay: '把我们国家的独家代理给我，我来帮你们打开市场。',
    blocker: '客户没有拿出销售渠道和采购计划，独家的区域、产品和期限也没有界定。',
    response:
      '感谢客户的兴趣，但不当场答应。先了解销售渠道、在售品牌和年度计划，查是否与现有客户冲突。可以从非独家试销开始，约定好评估时间和采购目标，达到以后再谈独家。',
    reusableLines: [
      'Could you tell me about your sales channels and share a purchase plan for the first year?',
      'I suggest we start on a non-exclusive basis and discuss exclusivity once we have seen the first results.',
    ],
  },
  {
    scene: '要可销售的证书：先确认市场和型号',
    customerSay: '给我一份证书，证明这个产品可以在我们国家销售。',
    blocker: '没有说明销往哪国、哪个型号，也不清楚要的是测试报告、符合性声明还是注册。',
    response:
      '先问清销售国家、产品用途，以及清关行或销售平台的书面要求，再核对现有文件的型号、标准和日期。不拿别款的证书顶替。缺少文件时，先问实验室要多久、多少费用，再与客户商量由谁承担。',
    reusableLines: [
      'In which country will you sell the product, and which document does your customs broker or marketplace ask for?',
      'I will check which of our documents cover this exact model and let you know if further testing is needed.',
    ],
  },
];

export const caseKnowledgeSeeds: KnowledgeCase[] = cases.map((entry) => ({
  kind: 'case',
  ...entry,
  result: '未知',
  source: { author: '', title: '公开资料整理', url: '' },
}));
