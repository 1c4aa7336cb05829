/*
 * Carries the Spanish side of the word table that the checks on prices and promises search with.
 * It only supplies data: tradeWords registers it as 'es', and the functions in patterns.ts read a
 * column from all languages and join the results into one alternation. A new entry here thus
 * widens the check for replies in every language, and a short word that is harmless in Spanish can
 * hit another one. Columns may overlap: 'listos para enviar' matches stock as a whole, and both
 * delivery and grants by its first word.
 */
import type { TradeWords } from './trade-words.ts';

/**
 * The patterns do not fold accents, so a spelling without them counts only where a class allows
 * it: 'd[ií]as?' takes 'dias' and 'días', and 'envi*' needs 'env[ií]o*' beside it to reach
 * 'envío'. 'garant[ií]*' covers both 'garantía' and 'garantizamos'. The optional lead in disclaims
 * keeps its blank inside the brackets, so 'no podemos confirmar' fits with or without 'todavía'
 * before it. 'llega(n|rá|rán)?' cannot end inside 'llegaron', which arrived takes through
 * 'lleg(ó|aron)'; a plain 'lleg*' would read what has come as a delivery still ahead.
 */
export const spanish: TradeWords = {
  money: { USD: 'd[oó]lar(es)?', EUR: 'euros?', MXN: 'pesos?' },
  quantities: {
    piece: 'piezas?, unidad(es)?, uds?',
    set: 'juegos?, sets?',
    kg: 'kg, kilos?',
    m: 'metros?',
    box: 'cajas?',
  },
  times: {
    hour: 'horas?',
    workday: 'd[ií]as? (h[aá]biles|laborables)',
    day: 'd[ií]as?',
    week: 'semanas?',
    month: 'mes(es)?',
    year: 'años?',
  },
  percent: 'por ciento',
  each: '(por|la|cada) (pieza|unidad), cada un[oa]',
  numbers: 'un[oa]?, dos, tres, cuatro, cinco, seis, siete, ocho, nueve, diez',
  to: 'a',
  is: 'es( de)?',

  stock:
    'en (stock|existencias?|almacén|bodega), existencias, (entrega|envío) inmediat[oa], disponibles? (ya|de inmediato), de sobra, (la|lo|las|los) tenemos (aquí|ya|list[oa]s?), list[oa]s para (enviar|salir|entregar|envío)',
  free: 'gratis, gratuit*, sin (coste|costo|cargo|cobrar*), de regalo, regal(o|amos|aremos), por nuestra cuenta, a nuestro cargo, (pagamos|asumimos|cubrimos) nosotros, (asumimos|cubrimos|pagamos) (el|los), (envío|porte)s? inclui(do|dos), invita la casa, (envío|flete) gratis, (de|por) nuestra parte',
  refund: 'reembols*, devol(vemos|veremos|ución|uciones), se devuelve*, abono, compens*, indemniz*',
  lifelong: 'de por vida, vitalici[oa], para siempre',
  warranty: 'garant[ií]*',
  certificate: 'certific*, homologad*',
  discount: 'descuentos?, rebaja*, precio especial, más barato, rebajar*',
  bankAccount: 'cuenta bancaria, datos bancarios',
  orderConfirmed: 'pedido … confirmado, producción … (empezado|comenzado|en marcha)',
  payment: 'pagos?, anticipo, depósito, seña, transferencia, dinero, fondos, importe, saldo, giro',
  arrived:
    'recib(imos|ido|ida|í), lleg(ó|aron), (ha|han) (llegado|entrado), (nos )?entró, ingresó, cayó, acreditad*, en nuestra cuenta',
  delivery:
    'plazos?, entrega*, envi*, env[ií]o*, embarca*, despach*, sale, salen, saldrá*, producción, fabrica*, tardan?, list[oa]s?, llega(n|rá|rán)?, recib(e|irá|irán|en), carg(amos|aremos), fletes?, portes?, transporte, mensajería',
  soon: 'hoy, mañana, esta( misma)? semana, este mes, (la )?(próxima semana|semana que viene), (fin|finales) de (semana|mes), de inmediato, inmediatamente, enseguida, Navidad, Semana Santa, Año Nuevo',
  price: 'precios?, cuestan?',
  minimum: 'mínim*',
  sample: 'muestras?, de prueba, probar*',
  papers: 'fichas? técnicas?, cotizaci*, presupuesto, ofertas?, tarifas?, escal[oó]n*, proforma, factura',

  but: 'pero, sin embargo',
  and: 'y',
  we: 'nosotros, nuestr[oa]s?, podemos, tenemos',
  restarts: 'el (precio|plazo|pago), la entrega',
  disclaims: '((aún|todavía|de momento) )?no (podemos|puedo) (confirmar|prometer|garantizar)',
  asks: 'por favor, ind[ií]que*, d[ií]ga(me|nos)',
  notes:
    'anot*, (tomo|tomamos) nota, entiendo, entendido, registrad*, trasladad[oa], pasad[oa], (paso|pasé) … (equipo|compañer)*',
  conditions: 'cuando, una vez, en cuanto, tan pronto, hasta que, si',
  leavesOpen:
    'revis(ar|o)*, revisaremos, verific(o|ar)*, compr[ou]eb(o|ar)*, consult(o|ar)*, confirmar*, pregunt(o|ar|aré)*, mirar(é|á|emos), aviso, avisamos, (equipo|compañer[oa]s?|colegas?|departamento|vendedor*|contabilidad|almacén)',
  asksFactory: '(confirm|verific|consult)* … fábrica',
  grants:
    'podemos, sin problema, ningún problema, le (hacemos|ofrecemos|damos), aceptamos, list[oa]s, disponibles?, está(n|rán)? bien, garantizamos',

  whichProduct: 'qué modelo',
  howMany: 'cuánt[oa]s, qué cantidad',
  whichCountry: 'destino, qué país',
  whichPackaging: 'embalaje, empaque',
  finer: 'puerto, ciudad, calle, postal, colou?r(es)?, logo*',
};
