/*
 * Holds a fixed glossary of sales terms in English and Chinese, from tiered quotes to payment
 * fraud, as one plain object with no logic of its own. Category and source are given once for the
 * group and hold for the whole list, so a term that cites another source needs a group of its own.
 * The source object is shared by reference with the sources module, not copied.
 */
import { knowledgeSources } from '../sources.ts';
import type { TermGroup } from './term-group.ts';

/**
 * The annotation makes the compiler demand all five fields of every term, so one without other
 * names still carries an empty `related` list. That list mixes languages: the entry for 还盘 has
 * both 'Counteroffer' and '还价'.
 */
export const salesPracticeTerms: TermGroup = {
  category: '条款',
  source: knowledgeSources.guide,
  terms: [
    {
      term: 'Tier Pricing',
      termZh: '阶梯报价',
      short: '按订购数量分档给出不同单价',
      detail: '档位尽量对应整箱或整柜，并写明不同颜色、型号能否合并计算，分批下单能否累计。',
      related: ['Volume Discount', 'Price Break', '阶梯价'],
    },
    {
      term: 'Counter Offer',
      termZh: '还盘',
      short: '客户对报价提出的新条件',
      detail: '先问清卡在价格、付款还是交期，再用数量、包装或付款条件交换。每次让步都换回一点东西。',
      related: ['Counteroffer', '还价'],
    },
    {
      term: 'Target Price',
      termZh: '目标价',
      short: '客户希望成交的价格',
      detail: '先问它对应的规格、数量和贸易术语，再看能否换材料或简化包装。做不到就如实说，并给替代方案。',
      related: [],
    },
    {
      term: 'Sample Approval',
      termZh: '样品确认',
      short: '客户书面认可样品，作为大货依据',
      detail: '逐项确认材料、颜色、尺寸、标志和包装，附照片和版本号。没有书面确认，就不开始做大货。',
      related: ['PP Sample', '产前样'],
    },
    {
      term: 'Packaging Artwork',
      termZh: '包装稿',
      short: '印在彩盒、标签和外箱上的设计文件',
      detail: '向客户要矢量文件、色号和条码，印刷前请其书面确认文字、警示语和产地标识。印错只能重做。',
      related: ['Artwork', '彩盒稿'],
    },
    {
      term: 'Pre-shipment Inspection',
      termZh: '装运前检验',
      short: '货物装运前由客户或第三方做的检验',
      detail: '一般在货物全部做完、八成以上装箱后进行。先约定费用和复验费由谁付，合格后再装柜。',
      related: ['第三方验货'],
    },
    {
      term: 'Product Traceability',
      termZh: '产品追溯',
      short: '凭批号查到原料、生产和销售去向',
      detail: '产品和外箱都印批号，留好原料、检验和出货记录。出了问题，只需处理受影响的批次。',
      related: ['Batch Number', '批号'],
    },
    {
      term: 'After-sales Evidence',
      termZh: '售后凭证',
      short: '判断质量责任所需的照片和记录',
      detail: '请客户提供缺陷照片或视频、外箱唛头、批号和不良数量。查明原因前，不急着认责，也不推责。',
      related: [],
    },
    {
      term: 'Distributor Due Diligence',
      termZh: '经销商背景调查',
      short: '授权经销前，核实对方的资质和能力',
      detail: '查注册信息、销售渠道、在售品牌和付款记录，并核对制裁名单。先短期试销，再谈长期授权。',
      related: ['资信调查', '尽职调查'],
    },
    {
      term: 'Business Email Compromise',
      termZh: '商业邮件诈骗',
      short: '骗子冒充交易一方，让人把款汇到假账户',
      detail: '提前告诉客户：账户变更一律打已知的电话核实，不只凭邮件。发现被骗，立即联系银行并报警。',
      related: ['BEC', '邮件诈骗'],
    },
  ],
};
