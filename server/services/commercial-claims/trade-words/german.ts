import type { TradeWords } from './trade-words.ts';

export const german: TradeWords = {
  money: { USD: '(US-)?Dollar', EUR: 'Euro', CHF: '(Schweizer )?Franken' },
  quantities: {
    piece: 'Stück, Stk, Einheiten',
    set: 'Sets?, Sätze',
    kg: 'kg, Kilo(gramm)?',
    m: 'Meter',
    box: 'Kartons?, Kisten?',
  },
  times: {
    hour: 'Stunden?, Std',
    workday: '(Arbeits|Werk|Geschäfts)tag(en?)?',
    day: 'Tag(en?)?, tägige*',
    week: 'Wochen?, wöchige*',
    month: 'Monat(en?)?, monatige*',
    year: 'Jahr(en?)?, jährige*',
  },
  percent: 'Prozent',
  each: '(pro|je) (Stück|Stk|Einheit|Set), das Stück',
  numbers: 'eine?[nmr]?, zwei, drei, vier, fünf, sechs, sieben, acht, neun, zehn',
  to: 'bis( zu)?',
  is: '(ist|beträgt|von|bei)',

  stock: '(auf|ab|im) Lager, lagernd, Lagerware, vorrätig*, (sofort|umgehend|gleich) (lieferbar|verfügbar)',
  free: 'kostenlos*, gratis, kostenfrei*, umsonst, unentgeltlich*, ohne (Aufpreis|Berechnung|Mehrkosten), auf unsere Kosten, übernehmen wir, geschenkt',
  refund: '*erstatt*, Gutschrift, zurückzahlen, angerechnet',
  warranty: '*garantie*, Gewährleistung',
  certificate: '*zertifi*, *zertifikat*, CE-Zeichen, *kennzeichnung, zugelassen',
  discount: '*rabatt*, Nachlass, Sonderpreis, Skonto',
  bankAccount: 'Bankverbindung, Bankdaten, Kontonummer',
  orderConfirmed:
    '(Auftrag|Bestellung) … bestätigt, (Produktion|Fertigung) … (begonnen|gestartet|angelaufen)',
  payment: '*zahlung, *geld, Überweisung, Betrag',
  arrived: 'erhalten, eingegangen, angekommen, eingetroffen, gutgeschrieben, bekommen, auf unserem Konto',
  delivery:
    '*liefer*, versend*, versand*, verschick*, verschiff*, Fertigung*, *produktion*, produzier*, dauert, fertig, gehen … raus',
  soon: 'heute, (?<!guten )morgen, (diese|nächste|kommende)r? Woche, sofort, umgehend, am (Montag|Dienstag|Mittwoch|Donnerstag|Freitag)',
  price: '*preise?, kostet, kosten',
  minimum: 'Mindest*',
  sample: '*muster',
  papers: '*datenbl[aä]tt*, *angebot*, *staffel*, Proforma*, *rechnung',

  but: 'aber, jedoch, doch',
  and: 'und',
  we: 'wir, unsere?',
  restarts: '(der Preis|die (Lieferzeit|Lieferung|Zahlung))',
  disclaims: '(wir|ich) (können|kann) … (nicht|kein*|noch) … (bestätigen|versprechen|zusagen|garantieren)',
  asks: 'bitte, (könnten|können|möchten|wünschen|benötigen|brauchen) Sie, (soll|darf) ich, sollen wir',
  notes: 'notiert?, vermerkt, danke, Dank, verstanden, aufgenommen',
  conditions: 'ob, sobald, wenn, falls, nachdem, nach Eingang',
  leavesOpen:
    'prüfen?, kläre?n?, frage?n?, (Vertrieb|Kolleg*|Team|Abteilung|Buchhaltung|Werk), melde*, weitergeleitet, weitergegeben',
  asksFactory: '(klär|bestätig|prüf|frag)* … (Werk|Fabrik), (Werk|Fabrik) … (klär|bestätig|prüf|frag)*',
  grants:
    '(wir können|können wir), kein Problem, problemlos, möglich, (bieten|liefern|geben|machen) wir, wir (bieten|liefern|geben|machen), bereit, verfügbar, in Ordnung',

  whichProduct: 'welches (Modell|Produkt)',
  howMany: 'welche Menge, wie viele',
  whichCountry: 'Zielland, welches Land',
  whichPackaging: '*verpackung',
  finer: '*hafen, Stadt, Straße, Postleitzahl, PLZ, Farben?, Logo*',
};
