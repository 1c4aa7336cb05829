/*
 * Feeds Italian wording into the multilingual patterns built from tradeWords, where it stands
 * under 'it'. Columns of plain text are looked up by saying, while unitsOf walks the keys of
 * money, quantities and times and adds the Italian words to those that other languages give for
 * the same key. The type fixes the keys of quantities and times, but money takes any code: CHF has
 * no entry here, so it gains no Italian words and keeps the French and German ones.
 */
import type { TradeWords } from './trade-words.ts';

/**
 * Endings are spelled out where a star would reach too far: 'arriv(a|ano|erà|eranno)' under
 * delivery leaves 'arrivato' to arrived, because no further letter may follow the entry. A star
 * behind a group does not repeat it but lets letters follow, so '(tant|molt|già)*' takes 'tanti'.
 * The condition 'se' needs one of the listed words behind it, as a bare 'se' would also hit the
 * Spanish 'se devuelve', which speaks of a refund. Accents count: 'è' and 'e' are different words
 * to the patterns.
 */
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

  stock:
    '(in|a) (magazzino|stock), pronta consegna, disponibil[ei] (subito|da subito), ne abbiamo (tant|molt|già)*, (consegna|spedizione) immediata, pront[ie] (per la spedizione|alla consegna|a partire|da spedire)',
  free: 'gratis, gratuit*, omaggio, regal(o|iamo), senza (costi|spese|sovrapprezzo), a nostre spese, a nostro carico, offriamo noi, paghiamo noi, spedizione (inclusa|gratuita|compresa), da parte nostra',
  refund: 'rimbors*, restitu*, nota di credito, risarc*',
  lifelong: 'a vita, per sempre',
  warranty: 'garan(zia|zie|tito|tita|tiamo)',
  certificate: 'certific*, marcatura, omologat*',
  discount: 'scont*, prezzo speciale, promozione, meno caro, ribasso',
  bankAccount: 'conto bancario, coordinate bancarie',
  orderConfirmed: 'ordine … confermato, produzione … (iniziata|partita|in corso)',
  payment: 'pagament[oi], acconto, bonifico, caparra, denaro, soldi, saldo',
  arrived: 'ricevut[oaie], arrivat[oaie], accreditat*, incassat*, entrat[oaie], sul nostro conto',
  delivery:
    'consegn*, spedi*, invi*, part(ono|irà|iranno), produzione, produ(ce|rre|ciamo)*, tempi, pront[oaie], imbarc*, arriv(a|ano|erà|eranno), caric(o|hiamo), trasporto, corriere',
  soon: 'oggi, domani, questa settimana, questo mese, (la )?(prossima settimana|settimana prossima), fine (settimana|mese), subito, immediatamente, Natale, Pasqua, Capodanno',
  price: 'prezz[oi], costan?[oa]?',
  minimum: 'minim*',
  sample: 'campion[ei], di prova, provar*',
  papers: 'sched[ae] tecnic(a|he), preventiv[oi], offert[ae], listino, fasc(ia|e), proforma, fattura',

  but: 'ma, però, tuttavia',
  and: 'e',
  we: 'noi, nostr[oaie], possiamo, abbiamo',
  restarts: 'il (prezzo|pagamento), la consegna',
  disclaims: 'non (possiamo|posso) (ancora )?(confermare|promettere|garantire)',
  asks: 'per favore, ci indichi, mi dica',
  notes:
    '(preso|prendo|prendiamo) nota, annotat*, capito, registrat*, inoltr(o|ato|ata)*, passat[oa] … (collega|colleghi)',
  conditions: "appena, quando, una volta, finché, dopo, se (il|la|lo|c'è|è|abbiamo|Lei|vuole|ci|mi)",
  leavesOpen:
    'verific(o|a|are|heremo|hiamo), controll(o|are|iamo|erà), chied*, (collega|colleghi|reparto|ufficio|contabilità|amministrazione|fabbrica), (nostro|il) team, facciamo sapere, faccio sapere',
  asksFactory: '(verific|conferm|chied)* … fabbrica',
  grants:
    'possiamo, nessun problema, senza problemi, offriamo, facciamo, accettiamo, pront[ie], disponibil[ei], va bene, vanno bene, garantiamo',

  whichProduct: 'quale (modello|prodotto)',
  howMany: 'quale quantità, quant[ie]',
  whichCountry: 'destinazione, quale paese',
  whichPackaging: 'imballaggio, confezione',
  finer: 'porto, città, via, CAP, color[ei], logo',
};
