import { createServer, type ServerResponse } from 'node:http';
import { serve } from '../builders/loopback-server.ts';

/**
 * The map service, the customs tariff and a rate service, until the running test ends. They answer from `known`; `mood`
 * makes all of them fail in the same way, and `asked` are the requests that arrived.
 */
export async function startPricingServices() {
  const services = {
    url: '',
    asked: [] as string[],
    mood: 'well' as 'well' | 'refusing' | 'nonsense' | 'silent',
    known: {
      /** Address and "lng,lat". */
      places: {} as Record<string, string>,
      metres: 0,
      /** Rows by keyword, details by code. */
      tariff: {} as Record<string, unknown>,
      dollar: {} as Record<string, number>,
    },
  };
  const answerTo = ({ pathname, searchParams }: URL): unknown => {
    const { places, metres, tariff, dollar } = services.known;
    const [, service = ''] = pathname.split('/');
    switch (service) {
      case 'v3': {
        if (pathname === '/v3/direction/driving') {
          return { status: '1', route: { paths: [{ distance: `${metres}`, duration: '3600' }] } };
        }
        const location = places[searchParams.get('address') ?? ''];
        return location ? { status: '1', geocodes: [{ location }] } : { status: '0' };
      }
      case 'SearchInstance':
        return { data: tariff[searchParams.get('keywords') ?? ''] ?? [] };
      case 'Code':
        return tariff[pathname.split('/').at(-1) ?? ''] ?? {};
      default:
        return { base: 'USD', rates: dollar };
    }
  };
  const send = (response: ServerResponse, url: URL) => {
    if (services.mood === 'silent') return;
    if (services.mood === 'refusing') response.writeHead(503);
    response.end(services.mood === 'nonsense' ? '<html>' : JSON.stringify(answerTo(url)));
  };
  services.url = await serve(
    createServer((request, response) => {
      const url = new URL(request.url ?? '', 'http://127.0.0.1');
      services.asked.push(url.pathname);
      send(response, url);
    }),
  );
  return services;
}
