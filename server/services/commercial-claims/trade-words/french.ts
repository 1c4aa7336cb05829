import type { TradeWords } from './trade-words.ts';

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

  stock: 'en stock, en magasin, (livrable|disponible)s? (immédiatement|tout de suite|de suite)',
  free: 'gratuit*, offert*, sans (frais|supplément), à nos frais, à notre charge, cadeau, nous payons, nous prenons en charge',
  refund: 'rembours*, restitu*, un avoir',
  warranty: 'garantie?s?, garantissons',
  certificate: 'certifi*, marquage, homologu*',
  discount: 'remises?, rabais, réduction, prix spécial, promotion',
  bankAccount: 'compte bancaire, coordonnées bancaires, RIB',
  orderConfirmed: 'commande … confirmée, production … (commencé|lancée|en cours)',
  payment: 'paiements?, acompte, virement, argent, règlement, fonds',
  arrived: 'reçue?s?, arrivée?s?, créditée?, encaissée?, sur notre compte',
  delivery:
    'délais?, livr*, expédi*, envoi*, part(ent|ira|iront)?, production, produi*, fabri*, prêt(e|s|es)',
  soon: "aujourd'hui, demain, cette semaine, (la )?semaine prochaine, immédiatement, tout de suite, (lundi|mardi|mercredi|jeudi|vendredi)",
  price: 'prix, tarifs?, coûte*',
  minimum: 'minim*',
  sample: 'échantillons?',
  papers: 'fiches? techniques?, devis, offres?, tarifs?, paliers?, proforma, facture',

  but: 'mais, cependant, toutefois',
  and: 'et',
  we: 'nous, notre, nos',
  restarts: 'le (prix|délai|paiement), la livraison',
  disclaims: '(nous|je) ne (pouvons|peux) pas (encore )?(confirmer|promettre|garantir)',
  asks: "s'il vous plaît, (pourriez|pouvez|souhaitez)-vous, merci de, veuillez",
  notes: 'noté*, merci, compris, enregistré*',
  conditions: 'dès, une fois, lorsque, quand, après, si (le|la|votre|vous|nous)',
  leavesOpen:
    'vérifi(e|er|ons|era|erons)*, contrôler*, consulter*, renseign*, (équipe|collègues?|service|comptabilité|usine), transmet*, transmis*, reviens, revenons',
  asksFactory: '(vérifi|confirm|demand)* … usine',
  grants:
    'nous (pouvons|offrons|livrons|acceptons|garantissons), pas de (problème|souci), sans problème, possible, prêt(e|s|es), disponibles?',

  whichProduct: 'quel (modèle|produit)',
  howMany: 'quelle quantité, combien de',
  whichCountry: 'destination, quel pays',
  whichPackaging: 'emballage',
  finer: 'port, ville, rue, postal, couleurs?, logo',
};
