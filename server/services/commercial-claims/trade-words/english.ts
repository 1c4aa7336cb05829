import type { TradeWords } from './trade-words.ts';

export const english: TradeWords = {
  money: {
    USD: '(US )?dollars?',
    EUR: 'euros?',
    GBP: 'pounds?',
    CNY: 'yuan',
    JPY: 'yen',
    CHF: 'francs?',
    INR: 'rupees?',
    RUB: 'ro?ubles?',
    MXN: 'pesos?',
  },
  quantities: {
    piece: 'pcs?, pieces?, units?',
    set: 'sets?',
    kg: 'kg, kilos?',
    m: 'm, met(er|re)s?',
    box: 'box(es)?, cartons?',
  },
  times: {
    hour: 'hours?, hrs?, h',
    workday: '(working|business) days?',
    day: '(calendar )?days?',
    week: 'weeks?',
    month: 'months?',
    year: 'years?',
  },
  percent: 'per ?cent',
  each: 'per (pc|piece|unit|set), /(pc|piece|unit|set), each, apiece',
  numbers: 'one, two, three, four, five, six, seven, eight, nine, ten',
  to: 'to',
  is: 'is, at',

  stock:
    'in stock, from stock, stock:, on hand, available for, immediate (dispatch|delivery|shipment), ready to (ship|go), warehouse, plenty of, off the shelf, on the shelf',
  free: "free of charge, for free, (is|are|it's|comes?) free, free (samples?|shipping|delivery|freight|replacement*|gift), at no (extra )?(cost|charge), no extra charge, on us, on the house, our (own )?(cost|expense), we pay, we'll pay, we cover, complimentary, throw in, gift, (delivery|shipping|freight) … included, our treat",
  refund: 'refund*, reimburse*, money back, credit note, compensat*',
  lifelong: 'lifetime, lifelong, for life',
  warranty: 'warrant(y|ies), guarantee*',
  certificate: 'certif*, (is|are|has|have) … approved',
  discount: 'discount*, special price, cheaper, knock … off, (take|give you) … off',
  bankAccount: 'IBAN, SWIFT, bank (account|details)',
  orderConfirmed: '(order|deal) … confirmed, started production, production (has|is) … (started|under way)',
  payment: 'payments?, deposit, transfer, money, funds, balance, remittance, wire, your (USD|EUR|GBP)',
  arrived:
    'received, arrived, landed, (came|come) in, come through, got, credited, (in|on) our account, cleared, confirmed, (is|are) (here|there)',
  delivery:
    "lead time, deliver*, ship*, dispatch*, leav(e|es|ing), production, produc(e|es|ed|ing), manufactur*, ready, takes?, arriv(e|es|ing), load*, on (the|its|their) way, will be in, you('ll| will) (get|have|receive), (get|have|receive) (it|them|your), courier, freight, postage",
  soon: 'today, tomorrow, tonight, (this|next) (week|month), (the )?end of (the |this |next )?(week|month), Christmas, right away, straight away, immediately, at once, (in|within|about) an? (day|week|month), Easter, Ramadan, New Year',
  price: 'prices?, priced, costs?, FOB, EXW, CIF, DDP',
  minimum: 'MOQ, minimum',
  sample: 'samples?, try (it |them )?(out|first), trial',
  papers: 'spec(ification)? sheets?, quotations?, schedule, tiers?, proforma, PI',

  but: 'but, however',
  and: 'and',
  we: 'we, our, I',
  restarts: 'the, delivery, price, payment',
  disclaims:
    "((we|I) )?((currently|still) )?(cannot|can't|do not|don't|will not|won't) (yet )?(confirm|promise|guarantee|commit)",
  asks: 'please, do you need',
  notes:
    'noted, understand, understood, got it, written … down, you (need|require|requested), your (requirement|requested quantity), letting, passed, forwarded, shared, recorded, (asked|told) (our|the)',
  conditions: 'once, as soon as, when, if, whether, until, after',
  leavesOpen:
    "check, checking, ask, verify, review, look (into|out)*, find out, clarify, trace, get back, come back to, follow up, update you, let … know, let me, (team|colleagues?|department|manager|somebody|someone|salesperson|accounts|sales) … (will|'ll), will … (confirm|prepare|quote), need* … confirm*",
  asksFactory: '(confirm|check) … factory',
  grants:
    '(we|I) (can|could|will|shall) (do|deliver|ship|supply|offer|give|accept|have), can be, can do, no problem, is fine, are fine, ready, possible, available, guarantee, accepted',

  whichProduct: 'which (product|model)',
  howMany: 'how many, what quantity',
  whichCountry: 'destination, ship to',
  whichPackaging: 'packaging, packing',
  finer: 'port, city, street, postal, zip, colou?rs?, logo',
};
