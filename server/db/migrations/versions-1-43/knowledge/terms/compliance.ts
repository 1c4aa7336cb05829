import { knowledgeSources } from '../sources.ts';
import type { TermGroup } from './term-group.ts';

export const complianceTerms: TermGroup[] = [
  {
    category: '合规',
    source: knowledgeSources.hs,
    terms: [
      {
        term: 'HS Code',
        termZh: '海关编码',
        short: '决定关税、监管条件和退税的商品编码',
        detail: '前 6 位国际通用，后几位各国自定。我方编码只供客户参考，进口编码请其清关行确认。',
        related: ['HTS Code', '商品编码'],
      },
      {
        term: 'Customs Valuation',
        termZh: '海关估价',
        short: '海关确定货物完税价格的规则',
        detail: '以实际成交价为基础。客户要求把发票金额写低时应当拒绝，低报会被补税、罚款甚至扣货。',
        related: ['Declared Value', '完税价格'],
      },
      {
        term: 'Rules of Origin',
        termZh: '原产地规则',
        short: '判断货物算哪个国家生产的标准',
        detail: '只换标签或简单包装不会改变原产地。想享受协定税率，先查产品的具体标准，并留好原料凭证。',
        related: ['RCEP', '协定税率'],
      },
    ],
  },
  {
    category: '合规',
    source: knowledgeSources.ce,
    terms: [
      {
        term: 'CE',
        termZh: '欧盟合格标志',
        short: '表示产品符合欧盟适用法规的标志',
        detail: '不是所有产品都要，也不是政府颁发的证书。先查适用的法规，完成评定、备齐文件后再贴标。',
        related: ['CE Marking'],
      },
      {
        term: 'DoC',
        termZh: '符合性声明',
        short: '制造商声明产品合规的签字文件',
        detail: '写明型号、适用法规、标准和制造商，由制造商负责。实验室的测试报告不能代替它。',
        related: ['Declaration of Conformity'],
      },
      {
        term: 'Technical File',
        termZh: '技术文件',
        short: '证明产品合规的设计和测试资料',
        detail: '含图纸、风险评估、零件清单和测试报告。多数法规要求在产品投放市场后保存 10 年，以备抽查。',
        related: ['Technical Documentation'],
      },
      {
        term: 'Notified Body',
        termZh: '公告机构',
        short: '欧盟成员国指定的合格评定机构',
        detail: '风险较高的产品才必须找它。在欧盟 NANDO 数据库里，查它的 4 位编号和授权范围是否对得上。',
        related: ['NANDO'],
      },
    ],
  },
  {
    category: '合规',
    source: knowledgeSources.fda,
    terms: [
      {
        term: 'FDA',
        termZh: '美国食药监局',
        short: '监管食品、药品、器械和化妆品的美国机构',
        detail: '企业注册不等于产品获批，FDA 也不发注册证书。先确定产品类别，再查注册、标签和进口要求。',
        related: ['美国食品药品监督管理局'],
      },
      {
        term: 'Food Contact',
        termZh: '食品接触材料',
        short: '会接触食品的餐具、包装和设备材料',
        detail: '各国标准不同，并按材质测试。先问清销往哪国、接触什么食品、多高温度，再送检。',
        related: ['Food Grade', '食品级'],
      },
      {
        term: 'Prior Notice',
        termZh: '食品进口预先通报',
        short: '食品运抵美国前向 FDA 提交的通知',
        detail: '没有通报会被扣在港口。海运须在到港前至少 8 小时、空运至少 4 小时提交并获确认。',
        related: [],
      },
      {
        term: 'Facility Registration',
        termZh: '工厂注册',
        short: '食品等生产企业在 FDA 的登记',
        detail: '境外食品企业须指定美国代理人，并在偶数年 10 至 12 月续期。注册号不能当作产品批准来宣传。',
        related: ['FDA Registration', 'FDA 注册'],
      },
    ],
  },
  {
    category: '合规',
    source: knowledgeSources.lfgb,
    terms: [
      {
        term: 'LFGB',
        termZh: '德国食品日用品法典',
        short: '德国对食品和食品接触产品的安全法规',
        detail: '客户说的“LFGB 测试”多指食品接触测试。报告要对应成品的材质、颜色和用途，别只给原料报告。',
        related: [],
      },
      {
        term: 'Migration Test',
        termZh: '迁移测试',
        short: '检测材料会向食品释出多少物质',
        detail: '按接触的食品、温度和时间选择条件，条件不对，报告就用不上。换原料或油墨后要重新测试。',
        related: ['迁移量'],
      },
    ],
  },
  {
    category: '合规',
    source: knowledgeSources.reach,
    terms: [
      {
        term: 'REACH',
        termZh: '欧盟化学品法规',
        short: '管理化学品注册、评估、授权和限制的法规',
        detail: '普通成品也受管，要查限用物质和 SVHC。官方不发 REACH 证书，一般提供测试报告和声明。',
        related: ['1907/2006'],
      },
      {
        term: 'SVHC',
        termZh: '高度关注物质',
        short: '列入 REACH 候选清单的有害物质',
        detail: '清单通常每年更新两次，报告要写明按哪一版检测。物品中含量超过 0.1%，须把信息告知客户。',
        related: ['Candidate List', '候选清单'],
      },
      {
        term: 'Restricted Substance',
        termZh: '限用物质',
        short: '法规禁止或限量使用的化学物质',
        detail: '限值因市场、材质和用途而不同。向客户要限用物质清单（RSL），写进采购要求，换料前先检测。',
        related: ['RSL', '禁用物质'],
      },
    ],
  },
  {
    category: '合规',
    source: knowledgeSources.rohs,
    terms: [
      {
        term: 'RoHS',
        termZh: '有害物质限制指令',
        short: '限制电子电气产品中有害物质的欧盟法规',
        detail:
          '目前限制 10 种物质：镉不超过万分之一，其余不超过千分之一。按每种均质材料算，电线和配件也要符合。',
        related: ['2011/65/EU'],
      },
      {
        term: 'Homogeneous Material',
        termZh: '均质材料',
        short: '不能再用机械方法拆开的单一材料',
        detail: 'RoHS 限值按它计算，不按整机平均：塑料外壳、镀层、焊点各算一种，要分别符合。',
        related: [],
      },
    ],
  },
  {
    category: '合规',
    source: knowledgeSources.ispm,
    terms: [
      {
        term: 'ISPM 15',
        termZh: '木质包装检疫标准',
        short: '国际贸易中木质包装的除害处理标准',
        detail: '实木托盘和木箱须热处理或熏蒸，并加盖标识；胶合板等人造板不用。不合格会被退运或销毁。',
        related: ['Fumigation', '熏蒸'],
      },
      {
        term: 'IPPC Mark',
        termZh: '木包装检疫标识',
        short: '表明木质包装已做除害处理的印记',
        detail: '含国家代码、企业编号和处理方式，如 HT（热处理）。装柜前看清是否清晰完整，并拍照留底。',
        related: ['IPPC'],
      },
    ],
  },
];
