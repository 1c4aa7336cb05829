import type { TradeWords } from './trade-words.ts';

/** A capital "İ" is no "I": whoever ignores case still has to name it. */
export const turkish: TradeWords = {
  money: { USD: 'dolar*', EUR: '(euro|avro)*', TRY: 'lira*, TL' },
  quantities: {
    piece: 'adet*, parça*, tane*',
    set: 'set(tir|lik)?, takım*',
    kg: 'kg, kilo*',
    m: 'metre*',
    box: 'koli*, kutu*',
  },
  times: {
    hour: 'saat*',
    workday: '[iİ]ş gün*',
    day: 'gün(dür|lük|de|ü)?',
    week: 'hafta*',
    month: 'ay(dır|lık|da)?',
    year: 'yıl*, sene*',
  },
  percent: 'yüzde',
  each: 'adet başına, tanesi, adedi',
  numbers: 'bir, iki, üç, dört, beş, altı, yedi, sekiz, dokuz, on',
  to: 'il[ae]',
  is: ':',

  stock: 'stok*, depo(da|muz)*, elimizde, hazırda, hemen teslim, (sevke|gönderime) hazır*',
  free: 'ücretsiz*, bedava, bedelsiz*, hediye*, bizden, biz (karşıl|öde)*, (kargo|nakliye) dahil, bize ait',
  refund: '[iİ]ade*, geri öde*, tazmin*',
  lifelong: 'ömür boyu',
  warranty: 'garanti*',
  certificate: 'sertifika*, belge(si|li|leri|miz)*',
  discount: '[iİ]ndirim*, [iİ]skonto*, özel fiyat*, ucuz*',
  bankAccount: 'banka hesab*, hesap numara*',
  orderConfirmed: 'sipariş* … onayla(ndı|dık), üretim* … başla(dı|dık|ndı)',
  payment: 'ödeme*, kapora*, depozito*, havale*, para(nız|yı)*, avans*, peşinat*, bakiye*',
  arrived: 'aldık, alındı, ulaştı, geldi, geçti, yattı, hesabımız*',
  delivery:
    'teslim*, sevk*, gönder*, kargo*, üret*, hazır*, ulaş(ır|acak)*, elinizde, yüklü*, yola çık*, nakliye*, kurye*',
  soon: 'bugün, yarın, bu (hafta|ay), (gelecek|önümüzdeki) (hafta|ay), haftaya, (hafta|ay) sonu*, hemen, derhal, (pazartesi|salı|çarşamba|perşembe|cuma|cumartesi)*, bayram*, Ramazan*, yılbaşı*',
  price: 'fiyat*',
  minimum: 'minimum, asgari, en az',
  sample: 'numune*, deneme*',
  papers: 'teknik (föy|şartname|özellik)*, teklif*, proforma, fatura*, katalog*',

  but: 'ama, ancak, fakat',
  and: 've',
  we: 'biz, bizim',
  restarts: '(fiyat|teslim)*',
  disclaims: '… (onaylayamı|garanti edemi|söz veremi)*',
  asks: 'lütfen',
  notes: 'not ald*, anlad*, kaydett*, ilettim, aktard*',
  conditions: 'olunca, gelince, eğer, (onay|ulaş|geç)*ınca, *d[ıiuü]ğ[ıiuü]nde, sonra, *[ıiuü]p *m[ae]d[ıi]*',
  leavesOpen:
    'kontrol, teyit, sor(up|uyor|aca|ar)*, (ekib|ekip|arkadaş|yetkili|muhasebe|fabrika)*, [iİ]letec*, dönec*, bilgi verec*, yazac*',
  asksFactory: 'fabrika* … (teyit|kontrol|sor)*',
  grants: '*ebiliriz, *abiliriz, mümkün*, sorun değil, olur, hazır*, mevcut*',

  whichProduct: 'hangi (model|ürün)*',
  howMany: 'kaç (adet|tane), miktar*',
  whichCountry: 'hangi ülke*, varış ülke*',
  whichPackaging: 'ambalaj*, paketleme*',
  finer: 'liman*, şeh(ir|r)*, posta, renk*, logo*',
};
