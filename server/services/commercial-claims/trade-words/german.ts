/*
 * Lists how German replies name amounts, times, promises and hedges, for the shared patterns to
 * search. Compounds shape the entries: a leading star drops the boundary before the word, so
 * '*rabatt*' is found inside 'Mengenrabatt', while 'Nachlass' has to start a word. The strings
 * reach the checks through tradeWords under 'de'. There saying merges a column with the same
 * column of the other languages and ignores case, so the capital of a noun tells nothing apart:
 * 'kosten' under price also takes 'Kosten'.
 */
import type { TradeWords } from './trade-words.ts';

/**
 * Numbers and units have to meet without a blank: in 'zweijähriges' the number 'zwei' has no
 * boundary behind it and 'jährige*' none in front, and the star takes the final 's'. The entries
 * of numbers are used as bare regular expressions, so star and '…' are no shorthand there. The
 * lookbehind before 'morgen' keeps the greeting 'Guten Morgen' from counting as tomorrow. In
 * 'haben wir … da' the gap may be empty or hold up to forty characters without a comma or
 * semicolon, so 'haben wir noch 40 Stück da' matches.
 */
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

  stock:
    '(auf|ab|im) Lager, lagernd, Lagerware, vorrätig*, (sofort|umgehend|gleich) (lieferbar|verfügbar), haben wir … da, genug da, versandbereit, versandfertig',
  free: 'kostenlos*, gratis, kostenfrei*, umsonst, unentgeltlich*, ohne (Aufpreis|Berechnung|Mehrkosten), auf unsere (Kosten|Rechnung), übernehmen … wir, zahlen … wir, wir (übernehmen|zahlen), geschenkt, schenken, aufs Haus, versandkostenfrei, inklusive Versand, frei Haus, inklusive Lieferung, geht auf uns, auf unsere Kappe',
  refund: '*erstatt*, Gutschrift, zurückzahlen, Geld zurück, angerechnet, Entschädigung',
  lifelong: 'lebenslang*, ein Leben lang',
  warranty: '*garantie*, Gewährleistung',
  certificate: '*zertifi*, *zertifikat*, CE-Zeichen, *kennzeichnung, zugelassen',
  discount: '*rabatt*, Nachlass, Sonderpreis, Skonto, billiger, günstiger, entgegenkommen',
  bankAccount: 'Bankverbindung, Bankdaten, Kontonummer',
  orderConfirmed:
    '(Auftrag|Bestellung) … bestätigt, (Produktion|Fertigung) … (begonnen|gestartet|angelaufen)',
  payment: '*zahlung, *geld, Überweisung, Betrag',
  arrived:
    'erhalten, eingegangen, angekommen, eingetroffen, gutgeschrieben, bekommen, (auf|in) unserem Konto, (ist|sind) da',
  delivery:
    '*liefer*, versend*, versand*, verschick*, verschiff*, Fertigung*, *produktion*, produzier*, dauert, fertig, gehen … raus, geht … raus, bekommen, (kommt|kommen) … an, ankommen, verladen, unterwegs, Fracht, Kurier*',
  soon: 'heute, (?<!guten )morgen, (diese|nächste|kommende)[rn]? (Woche|Monat), (Wochen|Monats)ende, sofort, umgehend, Weihnachten, Ostern, Neujahr, Silvester',
  price: '*preise?, kostet, kosten',
  minimum: 'Mindest*',
  sample: '*muster*, zum Testen, zur (Ansicht|Probe), Probe*',
  papers: '*datenbl[aä]tt*, *angebot*, *staffel*, Proforma*, *rechnung',

  but: 'aber, jedoch, doch',
  and: 'und',
  we: 'wir, unsere?',
  restarts: '(der Preis|die (Lieferzeit|Lieferung|Zahlung))',
  disclaims: '(wir|ich) (können|kann) … (nicht|kein*|noch) … (bestätigen|versprechen|zusagen|garantieren)',
  asks: 'bitte',
  notes:
    'notiert?, vermerkt, verstanden, aufgenommen, weitergeleitet, weitergegeben, leite … weiter, gebe … weiter',
  conditions: 'ob, sobald, wenn, falls, nachdem, nach Eingang',
  leavesOpen:
    'prüfen?, kläre?n?, frage?n?, schaue? … nach, (Vertrieb|Kolleg*|Abteilung|Buchhaltung|Werk), (unser|das) Team, melde*, Bescheid',
  asksFactory: '(klär|bestätig|prüf|frag)* … (Werk|Fabrik), (Werk|Fabrik) … (klär|bestätig|prüf|frag)*',
  grants:
    '(wir können|können wir), kein Problem, problemlos, möglich, (bieten|liefern|geben|machen) wir, wir (bieten|liefern|geben|machen), bereit, verfügbar, in Ordnung',

  whichProduct: 'welches (Modell|Produkt)',
  howMany: 'welche Menge, wie viele',
  whichCountry: 'Zielland, welches Land',
  whichPackaging: '*verpackung',
  finer: '*hafen, Stadt, Straße, Postleitzahl, PLZ, Farben?, Logo*',
};
