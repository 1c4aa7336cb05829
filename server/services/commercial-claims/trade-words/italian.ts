import type { TradeWords } from './trade-words.ts';

export const italian: TradeWords = {
  money: { USD: 'dollar[oi]', EUR: 'euro' },
  quantities: {
    piece: 'pezz[oi], unità, pz',
    set: 'set, serie',
    kg: 'kg, chili',
    m: 'metri',
    box: 'scatol[ae], cartoni',
  },
  times: {
    hour: 'or[ae]',
    workday: 'giorn[oi] lavorativ[oi]',
    day: 'giorn[oi]',
    week: 'settiman[ae]',
    month: 'mes[ei]',
    year: 'ann[oi]',
  },
  percent: 'per ?cento',
  each: "(al|per|a) pezzo, l'un[oa], cadaun[oa]",
  numbers: 'un[oa]?, due, tre, quattro, cinque, sei, sette, otto, nove, dieci',
  to: 'a',
  is: 'è( di)?',

  stock: '(in|a) (magazzino|stock), pronta consegna, disponibil[ei] (subito|da subito)',
  free: 'gratis, gratuit*, omaggio, senza (costi|spese|sovrapprezzo), a nostre spese, a nostro carico, offriamo noi',
  refund: 'rimbors*, restitu*, nota di credito',
  warranty: 'garan(zia|zie|tito|tita|tiamo)',
  certificate: 'certific*, marcatura, omologat*',
  discount: 'scont*, prezzo speciale, promozione',
  bankAccount: 'conto bancario, coordinate bancarie',
  orderConfirmed: 'ordine … confermato, produzione … (iniziata|partita|in corso)',
  payment: 'pagament[oi], acconto, bonifico, caparra, denaro, soldi',
  arrived: 'ricevut[oaie], arrivat[oaie], accreditat*, incassat*, sul nostro conto',
  delivery:
    'consegn*, spedi*, invi*, part(e|ono), produzione, produ(ce|rre|ciamo)*, tempi, pront[oaie], imbarc*',
  soon: 'oggi, domani, questa settimana, (la )?(prossima settimana|settimana prossima), subito, immediatamente, (lunedì|martedì|mercoledì|giovedì|venerdì)',
  price: 'prezz[oi], costan?[oa]?',
  minimum: 'minim*',
  sample: 'campion[ei]',
  papers: 'sched[ae] tecnic(a|he), preventiv[oi], offert[ae], listino, fasc(ia|e), proforma, fattura',

  but: 'ma, però, tuttavia',
  and: 'e',
  we: 'noi, nostr[oaie], possiamo, abbiamo',
  restarts: 'il (prezzo|pagamento), la consegna',
  disclaims: 'non (possiamo|posso) (ancora )?(confermare|promettere|garantire)',
  asks: 'per favore, (potrebbe|può|vuole|desidera|preferisce), ci indichi, mi dica',
  notes: '(preso|prendo|prendiamo) nota, annotat*, grazie, capito, registrat*',
  conditions: "appena, quando, una volta, finché, dopo, se (il|la|c'è|Lei|vuole|ci)",
  leavesOpen:
    'verific(o|a|are|heremo|hiamo), controll(o|are|iamo|erà), chied*, (team|collega|colleghi|reparto|ufficio|contabilità|fabbrica), inoltrat*',
  asksFactory: '(verific|conferm|chied)* … fabbrica',
  grants:
    'possiamo, nessun problema, senza problemi, offriamo, facciamo, accettiamo, pront[ie], disponibil[ei], va bene, vanno bene, garantiamo',

  whichProduct: 'quale (modello|prodotto)',
  howMany: 'quale quantità, quant[ie]',
  whichCountry: 'destinazione, quale paese',
  whichPackaging: 'imballaggio, confezione',
  finer: 'porto, città, via, CAP, color[ei], logo',
};
