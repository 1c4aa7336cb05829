/*
 * Puts the Portuguese vocabulary of offers and orders at the disposal of the checks, reached as
 * 'pt' in tradeWords. Each string is a list that patternOf splits at commas followed by a blank,
 * before it adds word boundaries that know accented letters. Alternatives inside an entry
 * therefore need '|' in brackets: a comma and a blank there would cut the group in two, and the
 * pattern would no longer compile. Units get no boundary in front, so '500pçs' fits as well as
 * '500 pçs'.
 */
import type { TradeWords } from './trade-words.ts';

/**
 * '(dois|duas)' takes a single place in numbers because numberWords reads the entries by position:
 * index 1 has to be two in every language, and an extra entry would shift those behind it.
 * Delivery lists 'cheg(a|am|ará|arão)' and not 'cheg*', so 'chegou' is left to arrived. The
 * condition 'se' asks for a listed word behind it, since a bare one would also match in 'trata-se
 * de', where the hyphen is no letter. 'sai por' tells a price, yet its 'sai' matches delivery too.
 */
export const portuguese: TradeWords = {
  money: { USD: 'dólar(es)?', EUR: 'euros?', BRL: 'reais' },
  quantities: {
    piece: 'peças?, unidades?, pçs?',
    set: 'conjuntos?, jogos?, kits?',
    kg: 'kg, quilos?',
    m: 'metros?',
    box: 'caixas?',
  },
  times: {
    hour: 'horas?',
    workday: 'dias? úte?is',
    day: 'dias?',
    week: 'semanas?',
    month: 'mês, meses',
    year: 'anos?',
  },
  percent: 'por cento',
  each: '(por|a|cada) (peça|unidade), cada',
  numbers: 'uma?, (dois|duas), três, quatro, cinco, seis, sete, oito, nove, dez',
  to: '(a|até)',
  is: 'é( de)?',

  stock:
    '(em|no) (estoque|stock), pronta entrega, disponíve(l|is) (já|imediat*), de sobra, no (depósito|armazém), (entrega|envio) imediat[oa], pront[oa]s para (envio|embarque|enviar|sair)',
  free: 'grátis, gratuit*, de graça, sem (custo|cobrar|cobrança)*, cortesia, por nossa conta, brinde, (pagamos|cobrimos|bancamos) o, frete (incluso|grátis), por nossa parte',
  refund: 'reembols*, devol(vemos|vido|vida|ução), estorn*, ressarc*, indeniz*',
  lifelong: 'vitalíci[oa], para (a )?vida toda, para sempre',
  warranty: 'garanti*',
  certificate: 'certific*, homologad*',
  discount: 'descontos?, preço especial, promoção, mais barato, abatimento',
  bankAccount: 'conta bancária, dados bancários',
  orderConfirmed: 'pedido … confirmado, produção … (começou|iniciada|em andamento)',
  payment: 'pagamentos?, sinal, depósito, transferência, dinheiro, valor, pix, saldo',
  arrived: 'recebemos, recebid[oa], chegou, caiu, entrou, bateu, creditad*, na (nossa )?conta',
  delivery:
    'prazos?, entreg*, envi*, embarc*, despach*, sai, saem, sairá*, produção, produz*, fabrica*, demora, pront[oa]s, cheg(a|am|ará|arão), carreg(amos|aremos), fretes?, portes?, transporte',
  soon: 'hoje, amanhã, (esta|nesta|essa|desta) semana, (este|neste) mês, (próxima semana|semana que vem), (fim|final) (da semana|do mês), imediatamente, agora mesmo, (na|até) (segunda|terça|quarta|quinta|sexta), Natal, Páscoa, Ano Novo',
  price: 'preços?, custam?, sai por',
  minimum: 'mínim*',
  sample: 'amostras?, para testar*, de teste',
  papers: 'fichas? técnicas?, cotaç*, orçamento, propostas?, tabela, faixa*, proforma, fatura',

  but: 'mas, porém, no entanto',
  and: 'e',
  we: 'nós, nossa?s?, podemos, temos',
  restarts: 'o (preço|prazo|pagamento), a entrega',
  disclaims: '(ainda )?não (podemos|posso) (confirmar|prometer|garantir)',
  asks: 'por favor, informe, me diga, nos diga',
  notes: 'anot*, entend*, registr*, encaminh*, pass(ei|amos) … (equipe|colega)*',
  conditions:
    'quando, assim que, uma vez, até que, após, se (o|a|há|tem|temos|você|vocês|nos|me|for|puder|chegou|caiu)',
  leavesOpen:
    'verific(o|ar)*, confer(ir|e|indo), consult(o|ar)*, confirmar*, pergunt(o|ar)*, vou ver, aviso, avisamos, (equipe|colegas?|setor|departamento|vendedor*|financeiro|pessoal de)',
  asksFactory: '(confirm|verific|consult)* … fábrica',
  grants:
    'podemos, sem problemas?, fazemos, oferecemos, aceitamos, damos, pront[oa]s, disponíveis, tudo bem, garantimos',

  whichProduct: 'qual (modelo|produto)',
  howMany: 'qual( a)? quantidade, quant[oa]s',
  whichCountry: 'destino, qual país',
  whichPackaging: 'embalagem',
  finer: 'porto, cidade, CEP, rua, cor(es)?, logo*',
};
