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
    'in stock, from stock, stock:, on hand, available for, immediate (dispatch|delivery|shipment), ready to ship',
  free: 'free of charge, for free, (is|are) free, free (samples?|shipping|delivery|replacement*|gift), at no (extra )?(cost|charge), on us, our expense, we pay, complimentary',
  refund: 'refund*, reimburse*, money back, credit note',
  warranty: 'warrant(y|ies), guarantee*',
  certificate: 'certif*, (is|are|has|have) … approved',
  discount: 'discount*, special price',
  bankAccount: 'IBAN, SWIFT, bank (account|details)',
  orderConfirmed: '(order|deal) … confirmed, started production, production (has|is) … (started|under way)',
  payment: 'payments?, deposit, transfer, money, funds, balance, remittance, your (USD|EUR|GBP)',
  arrived: 'received, arrived, (came|come) in, got, credited, in our account, confirmed',
  delivery: 'lead time, deliver*, ship*, dispatch*, leave*, production, produce*, manufactur*, ready, takes?',
  soon: 'today, tomorrow, (this|next) week, (on|next) (mon|tues|wednes|thurs|fri|satur)day, right away, immediately, at once, (in|within|about) an? (day|week|month)',
  price: 'prices?, priced, costs?, FOB, EXW, CIF, DDP',
  minimum: 'MOQ, minimum',
  sample: 'samples?',
  papers: 'spec(ification)? sheets?, quotations?, schedule, tiers?, proforma, PI',

  but: 'but, however',
  and: 'and',
  we: 'we, our, I',
  restarts: 'the, delivery, price, payment',
  disclaims:
    "((we|I) )?((currently|still) )?(cannot|can't|do not|don't|will not|won't) (yet )?(confirm|promise|guarantee|commit)",
  asks: '(could|can|would|will) you, do you need, please, shall (I|we), let (me|us) know',
  notes:
    'noted, understand, understood, got it, written … down, you (need|require|requested), your (requirement|requested quantity), thanks?, thank you, letting',
  conditions: 'once, as soon as, when, if, whether, until, after',
  leavesOpen:
    'check, checking, ask, verify, review, look into, find out, clarify, trace, get back, come back to, follow up, update you, let me, (team|colleagues?|department|manager|somebody|someone|salesperson) … will, will … (confirm|prepare|quote), (passed|forwarded|recorded), asked (our|the), need* … confirm*',
  asksFactory: '(confirm|check) … factory',
  grants:
    '(we|I) (can|could|will|shall) (do|deliver|ship|supply|offer|give|accept|have), can be, can do, no problem, is fine, are fine, ready, possible, available, guarantee, accepted',

  whichProduct: 'which (product|model)',
  howMany: 'how many, what quantity',
  whichCountry: 'destination, ship to',
  whichPackaging: 'packaging, packing',
  finer: 'port, city, street, postal, zip, colou?rs?, logo',
};
