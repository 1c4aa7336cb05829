import type { SourceKeys } from '../../../shared/pricing/freight-settings.ts';
import { type DrivingRoute, parseRouteResponse } from '../../../shared/pricing/sources/distance.ts';
import {
  type HsCandidate,
  type HsCodeDetail,
  hsCandidates,
  hsCodeDetail,
} from '../../../shared/pricing/sources/hs-candidates.ts';
import { type HsMatch, parseHsciqRows } from '../../../shared/pricing/sources/hs-rows.ts';
import { JsonService } from '../../network/json-service.ts';
import { valueAt } from '../ai-models/chat-completions.ts';

const LIMIT_MS = 8000;
const ANSWER_LIFETIME_MS = 6 * 3_600_000;
const MOST_ANSWERS = 500;

export interface GeoPoint {
  lng: number;
  lat: number;
}

interface PricingSourcesNeeds {
  keys: Required<SourceKeys>;
  urls: Required<SourceKeys>;
  now: () => number;
}

/**
 * The map service and the customs tariff. Without a key nothing is sent, and whatever fails reads as not found: prices
 * then rest on what the user types or on estimates. Their free quotas are small, so answers are kept for some hours.
 */
export class PricingSources {
  readonly #keys: Required<SourceKeys>;
  readonly #urls: Required<SourceKeys>;
  readonly #map: JsonService;
  readonly #tariff: JsonService;
  readonly #matches: AnswerCache<HsMatch[]>;
  readonly #candidates: AnswerCache<HsCandidate[]>;
  readonly #details: AnswerCache<HsCodeDetail>;
  readonly #points: AnswerCache<GeoPoint>;
  readonly #routes: AnswerCache<DrivingRoute>;

  constructor({ keys, urls, now }: PricingSourcesNeeds) {
    this.#keys = keys;
    this.#urls = urls;
    this.#map = new JsonService({ limitMs: LIMIT_MS, now });
    this.#tariff = new JsonService({ limitMs: LIMIT_MS, now });
    this.#matches = new AnswerCache(now);
    this.#candidates = new AnswerCache(now);
    this.#details = new AnswerCache(now);
    this.#points = new AnswerCache(now);
    this.#routes = new AnswerCache(now);
  }

  get hsEnabled(): boolean {
    return this.#keys.hsciq !== '';
  }

  get mapEnabled(): boolean {
    return this.#keys.amap !== '';
  }

  /** Codes with a usable rate. */
  async lookupHs(keyword: string): Promise<HsMatch[]> {
    const wanted = keyword.trim();
    if (!wanted || !this.hsEnabled) return [];
    const matches = await this.#matches.get(wanted, async () => {
      const rows = await this.#searchTariff(wanted);
      return rows && parseHsciqRows(rows, wanted);
    });
    return matches ?? [];
  }

  /** All codes that the service offers, to be shown; null when it gave no answer. */
  async searchHs(keyword: string): Promise<HsCandidate[] | null> {
    const wanted = keyword.trim();
    if (!wanted || !this.hsEnabled) return null;
    return this.#candidates.get(wanted, async () => {
      const rows = await this.#searchTariff(wanted);
      return rows && hsCandidates(rows, wanted);
    });
  }

  /** The answer may be about another code than the one asked for. */
  async lookupByCode(code: string): Promise<HsCodeDetail | null> {
    const digits = code.replace(/\D/g, '');
    if (digits.length < 8 || digits.length > 10 || !this.hsEnabled) return null;
    const address = `${this.#urls.hsciq}/Code/${encodeURIComponent(this.#keys.hsciq)}/${digits}`;
    return this.#details.get(digits, async () => hsCodeDetail(await this.#askTariff(address)));
  }

  async geocode(address: string): Promise<GeoPoint | null> {
    const wanted = address.trim();
    if (!wanted || !this.mapEnabled) return null;
    return this.#points.get(wanted, async () => {
      for (const candidate of geocodeCandidates(wanted)) {
        const answer = await this.#askMap('/v3/geocode/geo', { address: candidate });
        const point = pointOf(valueAt(answer, 'geocodes', '0', 'location'));
        if (point) return point;
      }
      return null;
    });
  }

  /** Between two places as "lng,lat". */
  async route(origin: string, destination: string): Promise<DrivingRoute | null> {
    const ends = { origin: origin.trim(), destination: destination.trim() };
    if (!ends.origin || !ends.destination || !this.mapEnabled) return null;
    return this.#routes.get(`${origin}|${destination}`, async () => {
      const answer = await this.#askMap('/v3/direction/driving', { ...ends, strategy: '0' });
      return parseRouteResponse({ result: { paths: valueAt(answer, 'route', 'paths') } });
    });
  }

  async #searchTariff(keyword: string): Promise<unknown[] | null> {
    const path = `/SearchInstance/${encodeURIComponent(this.#keys.hsciq)}/1`;
    const query = `keywords=${encodeURIComponent(keyword)}`;
    const answer = await this.#askTariff(`${this.#urls.hsciq}${path}?${query}`);
    const rows = Array.isArray(answer) ? answer : valueAt(answer, 'data');
    return Array.isArray(rows) ? rows : null;
  }

  /** Always by somebody who waits for a code: one slow answer is no reason to refuse the next. */
  #askTariff(address: string): Promise<unknown> {
    return this.#tariff.ask(address, true);
  }

  async #askMap(path: string, query: Record<string, string>): Promise<unknown> {
    const parameters = new URLSearchParams({ key: this.#keys.amap, ...query });
    const answer = await this.#map.ask(`${this.#urls.amap}${path}?${parameters}`);
    return answer === null || valueAt(answer, 'status') === '0' ? undefined : answer;
  }
}

/** The map service knows towns, but few names that end in a port or a station. */
export function geocodeCandidates(address: string): string[] {
  const town = address.replace(/(?:港口|港|口岸|机场|码头|车站|站)$/, '').trim();
  if (town.length < 2 || town === address) return [address];
  return [...new Set([address, town, town.endsWith('市') ? town : `${town}市`])];
}

function pointOf(location: unknown): GeoPoint | null {
  const [lng = Number.NaN, lat = Number.NaN] =
    typeof location === 'string' ? location.split(',').map(Number) : [];
  return Number.isFinite(lng) && Number.isFinite(lat) ? { lng, lat } : null;
}

/** Answers by what was asked. What was not found is asked for again. */
class AnswerCache<Answer> {
  readonly #now: () => number;
  readonly #answers = new Map<string, { answer: Answer; until: number }>();

  constructor(now: () => number) {
    this.#now = now;
  }

  async get(question: string, ask: () => Promise<Answer | null>): Promise<Answer | null> {
    const known = this.#answers.get(question);
    if (known && known.until > this.#now()) return known.answer;
    this.#answers.delete(question);
    const answer = await ask();
    if (answer === null) return null;
    if (this.#answers.size > MOST_ANSWERS) this.#answers.clear();
    this.#answers.set(question, { answer, until: this.#now() + ANSWER_LIFETIME_MS });
    return answer;
  }
}
