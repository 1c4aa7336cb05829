const tradeAdministration = 'International Trade Administration';

/** The public pages that the seed content cites. A title without a link is shown as plain text. */
export const knowledgeSources = {
  icc: {
    author: 'ICC',
    title: 'Incoterms® 2020 rules',
    url: 'https://iccwbo.org/business-solutions/incoterms-rules/incoterms-2020/',
  },
  docs: {
    author: tradeAdministration,
    title: 'Common Export Documents',
    url: 'https://www.trade.gov/common-export-documents',
  },
  pay: {
    author: tradeAdministration,
    title: 'Methods of Payment',
    url: 'https://www.trade.gov/methods-payment',
  },
  guide: {
    author: tradeAdministration,
    title: 'A Basic Guide to Exporting',
    url: 'https://www.trade.gov/basic-guide-exporting',
  },
  shipping: { author: tradeAdministration, title: 'Shipping and Logistics', url: '' },
  hs: {
    author: 'World Customs Organization',
    title: 'Harmonized System',
    url: 'https://www.wcoomd.org/en/topics/nomenclature/overview/what-is-the-harmonized-system.aspx',
  },
  ce: {
    author: 'European Commission',
    title: 'CE marking',
    url: 'https://single-market-economy.ec.europa.eu/single-market/ce-marking_en',
  },
  fda: {
    author: 'U.S. FDA',
    title: 'Import Basics',
    url: 'https://www.fda.gov/industry/import-basics',
  },
  lfgb: {
    author: '德国联邦司法部',
    title: 'Lebensmittel- und Futtermittelgesetzbuch (LFGB)',
    url: 'https://www.gesetze-im-internet.de/lfgb/',
  },
  reach: {
    author: 'ECHA',
    title: 'Understanding REACH',
    url: 'https://echa.europa.eu/regulations/reach/understanding-reach',
  },
  rohs: {
    author: 'European Commission',
    title: 'RoHS Directive',
    url: 'https://environment.ec.europa.eu/topics/waste-and-recycling/rohs-directive_en',
  },
  trade: {
    author: 'UNCITRAL',
    title:
      'United Nations Convention on Contracts for the International Sale of Goods, with explanatory note',
    url: 'https://uncitral.un.org/en/texts/salegoods/conventions/sale_of_goods/cisg',
  },
  ispm: {
    author: 'IPPC / FAO',
    title: 'ISPM 15 — Wood packaging material',
    url: 'https://www.ippc.int/en/publications/640/',
  },
  insurance: { author: tradeAdministration, title: 'Cargo Insurance', url: '' },
};
