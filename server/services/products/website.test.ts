import { createServer } from 'node:http';
import { expect, test } from 'vitest';
import { serve } from '../../../test/builders/loopback-server.ts';
import { holdTimeLimits } from '../../../test/stand-ins/time-limits.ts';
import { extractProductWebsite } from './website-extract.ts';
import { fetchProductWebsite } from './website-fetch.ts';
import { readProductPage } from './website-page.ts';

const html = { 'content-type': 'text/html' };

/** Every path says what is answered. The only address that may be reached is the server's own. */
async function openSite() {
  const url = await serve(
    createServer((request, response) => {
      const [, kind = '', rest = ''] = /^\/([^/]+)\/?(.*)$/.exec(request.url ?? '') ?? [];
      if (kind === 'hops') {
        const left = Number(rest);
        response.writeHead(302, { location: left > 1 ? `/hops/${left - 1}` : '/page' }).end();
      } else if (kind === 'to') response.writeHead(301, { location: decodeURIComponent(rest) }).end();
      else if (kind === 'status') response.writeHead(Number(rest), html).end();
      else if (kind === 'json') response.writeHead(200, { 'content-type': 'application/json' }).end('{}');
      else if (kind === 'large') response.writeHead(200, html).end(Buffer.alloc(3_145_729, ' '));
      else if (kind === 'gbk') {
        response.writeHead(200, html).end(Buffer.from('3c6d65746120636861727365743d67626b3ecbaeb1c3', 'hex'));
      } else if (kind === 'page') response.writeHead(200, html).end('<h1>水泵</h1>');
    }),
  );
  return (path: string) => fetchProductWebsite(url + path, (address) => address === '127.0.0.1');
}

test('a page is found behind redirects, in the encoding that it names', async () => {
  const get = await openSite();
  expect(await get('/hops/4')).toMatchObject({
    html: '<h1>水泵</h1>',
    url: expect.stringMatching(/\/page$/),
  });
  expect((await get('/gbk')).html).toContain('水泵');
});

test.each([
  ['/hops/5', 'WEBSITE_REDIRECT'],
  [`/to/${encodeURIComponent('http://127.0.0.2/')}`, 'WEBSITE_PRIVATE'],
  [`/to/${encodeURIComponent('http://[::1]/')}`, 'WEBSITE_PRIVATE'],
  [`/to/${encodeURIComponent('http://2130706434/')}`, 'WEBSITE_PRIVATE'],
  [`/to/${encodeURIComponent('http://me:secret@127.0.0.1/')}`, 'WEBSITE_INVALID'],
  [`/to/${encodeURIComponent('ftp://127.0.0.1/')}`, 'WEBSITE_INVALID'],
  [`/to/${encodeURIComponent('http://127.0.0.1:9/')}`, 'WEBSITE_UNREACHABLE'],
  ['/status/403', 'WEBSITE_BLOCKED'],
  ['/status/404', 'WEBSITE_UNREACHABLE'],
  ['/json', 'WEBSITE_NOT_PRODUCT'],
  ['/large', 'WEBSITE_TOO_LARGE'],
])('%s is refused: %s', async (path, code) => {
  await expect((await openSite())(path)).rejects.toMatchObject({ code });
});

test('a site that never answers is given up', async () => {
  const endLimits = holdTimeLimits();
  const page = (await openSite())('/silence');
  await expect.poll(() => AbortSignal.timeout).toHaveBeenCalled();
  endLimits();
  await expect(page).rejects.toMatchObject({ code: 'WEBSITE_TIMEOUT' });
});

const structured = {
  '@graph': [
    {
      mainEntity: {
        '@type': ['Thing', 'Product'],
        name: 'Pump  200',
        sku: 'P-200',
        image: ['/a.jpg', { url: '/b.jpg' }],
      },
    },
  ],
};

test('a product page gives everything but its prices', () => {
  const page = `<title>Shop</title><script type="application/ld+json">{broken</script>
    <script type="application/ld+json">${JSON.stringify(structured)}</script>
    <meta name="description" content="For clean  water. Tel: 0574-8888">
    <nav><table><tr><td>Menu</td><td>no</td></tr></table></nav>
    <main><img src="/a.jpg"><img src="data:image/png;base64,AA"><img data-src="c.jpg"></main>
    <table><tr><th>功率</th><td>1.5 kW</td></tr><tr><th>价格</th><td>99</td></tr>
    <tr><th>Manufacturer</th><td>Ningbo Foo</td></tr></table>`;
  const { product } = extractProductWebsite(page, 'https://shop.example/pumps/200');
  expect(product).toMatchObject({
    exwPrice: null,
    model: 'P-200',
    name: 'Pump 200',
    specifications: 'For clean water. Tel: 0574-8888',
    specs: { 功率: '1.5 kW', Manufacturer: 'Ningbo Foo' },
    images: ['https://shop.example/a.jpg', 'https://shop.example/b.jpg', 'https://shop.example/pumps/c.jpg'],
  });
});

test('pictures that lead to other goods are none of the product', () => {
  const address = 'https://shop.example/show.asp?id=12&from=search#reviews';
  const others = ['show.asp?id=13', 'show.asp?id=123', '/', 'https://gifts.example/valve'];
  const own = ['#', '', 'javascript:;', 'show.asp?view=2&id=12', '/1.JPG?v=3', '//cdn.example/2.webp_900x'];
  const linked = (links: string[], name: string) =>
    links.map((link, index) => `<a href="${link}"><img src="/${name}${index}.jpg"></a>`).join('');
  const page = `<main><h1 itemprop="sku">P-200</h1>${linked(others, 'other').repeat(5)}${linked(own, 'own')}</main>`;
  expect(extractProductWebsite(page, address).product.images).toEqual(
    own.map((_, index) => `https://shop.example/own${index}.jpg`),
  );

  // Each picture of this gallery has a page of its own.
  const gallery = `<main><h1 itemprop="sku">P-200</h1>${linked(['/photo/1', '/photo/2'], 'photo')}</main>`;
  const imagesOf = (html: string) => extractProductWebsite(html, address).product.images;
  expect(imagesOf(gallery)).toEqual(['https://shop.example/photo0.jpg']);
  expect(imagesOf(`<meta property="og:image" content="/a.jpg">${gallery}`)).toEqual([
    'https://shop.example/a.jpg',
  ]);
});

test.each([
  ['11&quot; iPad', '11" iPad'],
  ['Tom &amp;amp; Jerry&#32;&reg;', 'Tom & Jerry ®'],
  ['Pipe <3 mm, A&B', 'Pipe <3 mm, A&B'],
  ['Valve <DN50 and >DN20, 2&quot;', 'Valve <DN50 and >DN20, 2"'],
  ['<ul><li>Steel</li><li>5 m<sup>2</sup></li></ul><style>li{}</style><script>x()<\\/script>', 'Steel 5 m2'],
  ['&lt;p&gt;For pipes&lt;br&gt;&amp;lt;3 mm&lt;/p&gt;', 'For pipes <3 mm'],
])('a shop’s text %s reads %s', (text, expected) => {
  const data = `{"@type":"Product","name":"${text}","description":"${text}"}`;
  const page = `<script type="application/ld+json">${data}</script>`;
  const { name, specifications } = extractProductWebsite(page, 'https://shop.example').product;
  expect([name, specifications]).toEqual([expected, expected]);
});

test.each([
  ['a home page', '<title>Shop</title><h1>Welcome</h1>', 'WEBSITE_NOT_PRODUCT', '未识别到产品详情'],
  ['one that asks for proof', '<title>Just a moment, please</title>', 'WEBSITE_BLOCKED', '网站要求人机验证'],
  ['one of endless tables', '<table><tr><td>'.repeat(3000), 'WEBSITE_TOO_LARGE', '网页过于复杂'],
])('%s is refused', async (_, html, code, message) => {
  const reading = readProductPage({ html, url: 'https://shop.example' });
  await expect(reading).rejects.toMatchObject({
    code,
    httpStatus: 422,
    message: expect.stringContaining(message),
  });
});

test('a page that takes too long to read is given up', async () => {
  const endLimits = holdTimeLimits();
  const reading = readProductPage({ html: '<div>'.repeat(80_000), url: 'https://shop.example' });
  await expect.poll(() => AbortSignal.timeout).toHaveBeenCalled();
  endLimits();
  await expect(reading).rejects.toMatchObject({ code: 'WEBSITE_TIMEOUT' });
});
