/*
 * Holds the French wording for prices, terms and promises as plain strings; nothing is compiled or
 * matched here. tradeWords lists the object under 'fr', and patterns.ts cuts each string at its
 * commas, turns the shorthand into regular expressions and joins them with those of the other
 * languages. A French entry is therefore tried on text in any language, and one text may match
 * several columns at once.
 */
import type { TradeWords } from './trade-words.ts';

/**
 * A star stands for up to thirty more letters, so 'gratuit*' takes 'gratuitement'. A blank with a
 * question mark behind it stands for zero to three blanks, so 'pour ?cent' takes 'pourcent' as
 * well as 'pour cent'. In 'demandons à notre usine', asksFactory finds 'demand', the letters
 * 'ons', a gap of up to forty characters and then 'usine'; a comma or semicolon in the gap breaks
 * the match. 'jours?' also matches the start of '5 jours ouvrés', so a hit for day does not rule
 * out workday.
 */
export const french: TradeWords = {
  money: { USD: 'dollars?', EUR: 'euros?', CHF: 'francs?' },
  quantities: {
    piece: 'pièces?, unités?, pcs',
    set: 'jeux, lots?, coffrets?',
    kg: 'kg, kilos?',
    m: 'mètres?',
    box: 'cartons?, caisses?, boîtes?',
  },
  times: {
    hour: 'heures?',
    workday: 'jours? (ouvrés?|ouvrables?)',
    day: 'jours?',
    week: 'semaines?',
    month: 'mois',
    year: 'ans, années?',
  },
  percent: 'pour ?cent',
  each: "((la|par|l') ?)?(pièce|unité), chacune?",
  numbers: 'une?, deux, trois, quatre, cinq, six, sept, huit, neuf, dix',
  to: 'à',
  is: 'est( (de|à))?',

  stock:
    'en stock, en magasin, en entrepôt, (livrable|disponible)s? (immédiatement|tout de suite|de suite), (livraison|expédition) immédiate, prêt(e|s|es) à (partir|expédier|livrer|être)',
  free: "gratuit*, offert(e|s|es)?, offrons, sans (frais|supplément), à nos frais, à notre charge, cadeau, (nous )?(payons|prenons en charge), (port|livraison) (offert|compris|inclus)e?, de notre poche, c'est pour nous",
  refund: 'rembours*, restitu*, un avoir, dédommag*',
  lifelong: 'à vie',
  warranty: 'garantie?s?, garantissons',
  certificate: 'certifi*, marquage, homologu*',
  discount: 'remises?, rabais, réduction, prix spécial, promotion, moins cher, un geste',
  bankAccount: 'compte bancaire, coordonnées bancaires, RIB',
  orderConfirmed: 'commande … confirmée, production … (commencé|lancée|en cours)',
  payment: 'paiements?, acompte, virement, argent, règlement, fonds, solde',
  arrived: 'reçue?s?, arrivée?s?, créditée?, encaissée?, tombée?, (sur|dans) notre compte',
  delivery:
    'délais?, livr*, expédi*, envoi*, part(ent|ira|iront)?, production, produi*, fabri*, prêt(e|s|es), arriv(e|ent|era|eront), recev(rez|oir), charge(ons|rons), transport*',
  soon: "aujourd'hui, demain, cette semaine, ce mois-ci, (la )?semaine prochaine, fin (de semaine|du mois|de mois), immédiatement, tout de suite, Noël, Pâques, Nouvel An",
  price: 'prix, tarifs?, coûte*',
  minimum: 'minim*',
  sample: "échantillons?, essayer, à l'essai, tester",
  papers: 'fiches? techniques?, devis, offres?, tarifs?, paliers?, proforma, facture',

  but: 'mais, cependant, toutefois',
  and: 'et',
  we: 'nous, notre, nos',
  restarts: 'le (prix|délai|paiement), la livraison',
  disclaims: '(nous|je) ne (pouvons|peux) pas (encore )?(confirmer|promettre|garantir)',
  asks: "s'il vous plaît, merci de, veuillez",
  notes: 'noté*, compris, enregistré*, transmi(s|se)?, transmet(s|tons)',
  conditions: 'dès, une fois, lorsque, quand, après, si',
  leavesOpen:
    'vérifi(e|er|ons|era|erons)*, contrôler*, consulter*, renseign*, demand(e|er|erai), (équipe|collègues?|service|comptabilité|usine), reviens, revenons, tiens au courant',
  asksFactory: '(vérifi|confirm|demand)* … usine',
  grants:
    'nous (pouvons|offrons|livrons|acceptons|garantissons), pas de (problème|souci), sans problème, possible, prêt(e|s|es), disponibles?',

  whichProduct: 'quel (modèle|produit)',
  howMany: 'quelle quantité, combien de',
  whichCountry: 'destination, quel pays',
  whichPackaging: 'emballage',
  finer: 'port, ville, rue, postal, couleurs?, logo',
};
