import type { TradeWords } from './trade-words.ts';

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

  stock: 'en (stock|existencias?|almacén), existencias, entrega inmediata, disponibles? (ya|de inmediato)',
  free: 'gratis, gratuit*, sin (coste|costo|cargo|cobrar*), de regalo, por nuestra cuenta, pagamos nosotros',
  refund: 'reembols*, devol(vemos|veremos|ución|uciones), se devuelve*, abono',
  warranty: 'garant[ií]*',
  certificate: 'certific*, homologad*',
  discount: 'descuentos?, rebaja*, precio especial',
  bankAccount: 'cuenta bancaria, datos bancarios',
  orderConfirmed: 'pedido … confirmado, producción … (empezado|comenzado|en marcha)',
  payment: 'pagos?, anticipo, depósito, seña, transferencia, dinero, fondos, importe',
  arrived: 'recib(imos|ido|ida|í), llegó, (ha|han) llegado, ingresó, acreditad*, en nuestra cuenta, recibido',
  delivery:
    'plazos?, entrega*, envi*, env[ií]o*, embarca*, despach*, sale, salen, producción, fabrica*, tardan?, list[oa]s',
  soon: 'hoy, mañana, esta( misma)? semana, la (próxima|semana) (semana|que viene), de inmediato, inmediatamente, el (lunes|martes|miércoles|jueves|viernes)',
  price: 'precios?, cuestan?',
  minimum: 'mínim*',
  sample: 'muestras?',
  papers: 'fichas? técnicas?, cotizaci*, presupuesto, ofertas?, tarifas?, escal[oó]n*, proforma, factura',

  but: 'pero, sin embargo',
  and: 'y',
  we: 'nosotros, nuestr[oa]s?, podemos, tenemos',
  restarts: 'el (precio|plazo|pago), la entrega',
  disclaims: '((aún|todavía|de momento) )?no (podemos|puedo) (confirmar|prometer|garantizar)',
  asks: 'por favor, ind[ií]que*, (podría|puede)n?, le parece, d[ií]ga(me|nos)',
  notes: 'anot*, (tomo|tomamos) nota, gracias, entiendo, entendido, registrad*',
  conditions: 'cuando, una vez, en cuanto, tan pronto, hasta que, si (su|el|la|hay|usted|nos|me)',
  leavesOpen:
    'revisar*, revisaremos, verific(o|ar)*, compr[ou]eb(o|ar)*, consult(o|ar)*, confirmar*, (equipo|compañer[oa]s?|colegas?|departamento|vendedor*|almacén)',
  asksFactory: '(confirm|verific|consult)* … fábrica',
  grants:
    'podemos, sin problema, ningún problema, le (hacemos|ofrecemos|damos), aceptamos, list[oa]s, disponibles?, está(n|rán)? bien, garantizamos',

  whichProduct: 'qué modelo',
  howMany: 'cuánt[oa]s, qué cantidad',
  whichCountry: 'destino, qué país',
  whichPackaging: 'embalaje, empaque',
  finer: 'puerto, ciudad, calle, postal, colou?r(es)?, logo*',
};
