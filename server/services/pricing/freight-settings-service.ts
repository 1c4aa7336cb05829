import { z } from 'zod';
import { DomainError } from '../../../shared/domain-error.ts';
import { type FreightConfig, validateFreightConfig } from '../../../shared/pricing/freight-config.ts';
import type { FreightInput } from '../../../shared/pricing/freight-input.ts';
import { biasFromActual } from '../../../shared/pricing/freight-rates.ts';
import type {
  DataSourceStatus,
  DataSourceTest,
  FreightEstimate,
  FreightSettings,
  RouteDistance,
  SourceKeys,
  SourceKind,
} from '../../../shared/pricing/freight-settings.ts';
import { freightToday } from '../../../shared/pricing/freight-validity.ts';
import {
  migrateShipmentFees,
  type ShipmentFees,
  type ShipmentFeeTemplate,
} from '../../../shared/pricing/shipment-fees.ts';
import type { Product } from '../../../shared/products/product.ts';
import { OwnerJsonFile } from '../../../tools/files/owner-json-file.ts';
import type { EncryptionService } from '../../security/encryption.ts';
import { calibrationScope, type FreightCalibration, routeKey } from './freight-calibration.ts';
import { freightEstimate } from './freight-estimate.ts';
import { PricingSources } from './pricing-sources.ts';
import { lookUpRoute } from './route-distance.ts';
import { testDataSource } from './test-data-source.ts';

/** All that an owner has set or taught. What was never set is absent. */
interface PricingEntry {
  config?: FreightConfig;
  /** Sealed; an empty one switches the service off. */
  keys?: SourceKeys;
  routes?: Record<string, { source: 'manual'; distanceKm: number }>;
  calibrations?: Record<string, FreightCalibration>;
  feeTemplates?: ShipmentFeeTemplate;
}

interface FreightSettingsNeeds {
  /** Without one nothing outlives the process. */
  path: string | undefined;
  encryption: Pick<EncryptionService, 'encrypt' | 'decrypt'>;
  /** The products, whose own fees the first template is made of. */
  workbench: { listProducts(owner: string): Promise<Product[]> };
  /** The operator's keys, for owners who saved none. */
  sourceKeys: Required<SourceKeys>;
  sourceUrls: Required<SourceKeys>;
  now: () => number;
  /** Hears that an owner's prices may be others. */
  onChange?: (owner: string) => void;
}

/** Transport inside the country and the fees of a shipment, as their owner knows them. */
export class FreightSettingsService {
  readonly #needs: FreightSettingsNeeds;
  readonly #file: OwnerJsonFile<PricingEntry>;
  readonly #sources = new Map<string, PricingSources>();

  constructor(needs: FreightSettingsNeeds) {
    this.#needs = needs;
    this.#file = new OwnerJsonFile<PricingEntry>({
      path: needs.path,
      parse: (value) => z.looseObject({}).parse(value),
      unreadable: '运费与数据源配置无法读取，请检查 .data/config/pricing.json',
      unwritable: () => new DomainError('PRICING_CONFIG_WRITE', 503, '无法保存运费配置，请检查数据目录权限'),
    });
  }

  load(): Promise<void> {
    return this.#file.load();
  }

  settings(owner: string): FreightSettings {
    const { config = null } = this.#entry(owner);
    return { config, check: validateFreightConfig(config, this.#today()), configFile: this.#configFile() };
  }

  async save(owner: string, config: FreightConfig): Promise<FreightSettings> {
    const { ready, missing } = validateFreightConfig(config, this.#today());
    if (!ready) throw new DomainError('FREIGHT_INCOMPLETE', 422, missing.join('、'));
    await this.#change(owner, () => ({ config }));
    return this.settings(owner);
  }

  /** Made of the products' own fees when it is first asked for. Callers may change what they get. */
  async templates(owner: string): Promise<ShipmentFeeTemplate> {
    if (!this.#entry(owner).feeTemplates) {
      const products = await this.#needs.workbench.listProducts(owner);
      const template = migrateShipmentFees(products, new Date(this.#needs.now()));
      await this.#change(owner, ({ feeTemplates = template }) => ({ feeTemplates }));
    }
    return structuredClone(this.#template(owner));
  }

  saveTemplates(owner: string, fees: ShipmentFees): Promise<ShipmentFeeTemplate> {
    return this.#changeTemplate(owner, () => ({ fees, updatedAt: this.#time() }));
  }

  /** The user has read that a product's own fees no longer count. */
  acknowledgeMigration(owner: string, productId: string): Promise<ShipmentFeeTemplate> {
    return this.#changeTemplate(owner, ({ acknowledged }) => ({
      acknowledged: [...new Set([...acknowledged, productId])],
    }));
  }

  sourceStatus(owner: string): DataSourceStatus {
    const statusOf = (kind: SourceKind) => {
      const key = this.#key(owner, kind);
      const isSet = this.#entry(owner).keys?.[kind] !== undefined;
      const source = isSet ? ('设置' as const) : key ? ('环境变量' as const) : ('未配置' as const);
      return { configured: key !== '', mask: key && `${key.slice(0, 4)}••••••`, source };
    };
    return { amap: statusOf('amap'), hsciq: statusOf('hsciq'), configFile: this.#configFile() };
  }

  async saveKeys(owner: string, given: SourceKeys): Promise<DataSourceStatus> {
    const sealed = Object.entries(given).map(([kind, key]) => [
      kind,
      key && this.#needs.encryption.encrypt(key),
    ]);
    await this.#change(owner, ({ keys }) => ({ keys: { ...keys, ...Object.fromEntries(sealed) } }));
    return this.sourceStatus(owner);
  }

  /** Whether the services answer, perhaps with keys that are not saved yet. */
  testSource(owner: string, kind: SourceKind, keys?: SourceKeys): Promise<DataSourceTest> {
    return testDataSource(this.#newSources(owner, keys), kind);
  }

  /** With what they answered in the last hours. */
  sources(owner: string): PricingSources {
    const sources = this.#sources.get(owner) ?? this.#newSources(owner);
    this.#sources.set(owner, sources);
    return sources;
  }

  /** A remembered distance asks nobody. To refresh it forgets that one, once there is another. */
  async route(owner: string, origin: string, destination: string, isRefresh = false): Promise<RouteDistance> {
    if (!origin.trim() || !destination.trim()) return { source: 'missing', distanceKm: null };
    const key = routeKey(origin, destination);
    const remembered = this.#entry(owner).routes?.[key];
    if (remembered && !isRefresh) return { ...remembered, remembered: true, provider: '线路记忆' };
    if (isRefresh) this.#sources.delete(owner);
    const sources = this.sources(owner);
    const route = await lookUpRoute(sources, origin, destination);
    if (remembered && route.distanceKm !== null) {
      await this.#change(owner, ({ routes = {} }) => {
        const { [key]: _, ...others } = routes;
        return { routes: others };
      });
      // What was just asked needn't be asked again.
      this.#sources.set(owner, sources);
    }
    return route;
  }

  async saveRoute(
    owner: string,
    origin: string,
    destination: string,
    distanceKm: number,
  ): Promise<RouteDistance> {
    const route = { source: 'manual' as const, distanceKm };
    await this.#change(owner, ({ routes }) => ({
      routes: { ...routes, [routeKey(origin, destination)]: route },
    }));
    return route;
  }

  /** `findRoute` is for callers who ask for the same way again and again. */
  async estimate(
    owner: string,
    input: FreightInput,
    findRoute = (origin: string, destination: string) => this.route(owner, origin, destination),
  ): Promise<FreightEstimate> {
    const { distanceKm, origin, destination } = input;
    const route: RouteDistance = distanceKm
      ? { source: 'manual', distanceKm }
      : await findRoute(origin, destination);
    const { config, calibrations = {} } = this.#entry(owner);
    return freightEstimate({ config, calibrations, input, route, today: this.#today() });
  }

  /** Learns from what a forwarder really asked. The rates stay as they are. */
  async calibrate(owner: string, input: FreightInput, actual: number): Promise<FreightEstimate> {
    const refusal = (message: string) => new DomainError('FREIGHT_NOT_READY', 422, message);
    if (!input.origin || !input.destination) {
      throw refusal('请先完整填写发货地址与交付地址，再记录区域校准');
    }
    const { baseCost, mode, truckModel, route } = await this.estimate(owner, input);
    const { config } = this.#entry(owner);
    if (!config || baseCost === null || !mode || !route.distanceKm) {
      throw refusal('请先完整填写运费与线路');
    }
    const bias = biasFromActual(baseCost, actual);
    if (!bias) throw new DomainError('FREIGHT_ACTUAL_INVALID', 422, '真实货代价必须大于 0');
    const { key, label } = calibrationScope(config, input.destination, route.distanceKm, {
      mode,
      truckModel,
    });
    const learnt = { bias, calculated: baseCost, actual, updatedAt: this.#time(), scope: label };
    await this.#change(owner, ({ calibrations }) => ({ calibrations: { ...calibrations, [key]: learnt } }));
    return this.estimate(owner, input, async () => route);
  }

  #entry(owner: string): PricingEntry {
    return this.#file.read(owner) ?? {};
  }

  /** New keys and a new route count from the next look-up on. */
  async #change(owner: string, change: (entry: PricingEntry) => PricingEntry): Promise<void> {
    await this.#file.change(owner, (entry = {}) => ({ ...entry, ...change(entry) }));
    this.#sources.delete(owner);
    this.#needs.onChange?.(owner);
  }

  async #changeTemplate(
    owner: string,
    change: (template: ShipmentFeeTemplate) => Partial<ShipmentFeeTemplate>,
  ): Promise<ShipmentFeeTemplate> {
    const first = await this.templates(owner);
    await this.#change(owner, ({ feeTemplates = first }) => ({
      feeTemplates: { ...feeTemplates, ...change(feeTemplates) },
    }));
    return structuredClone(this.#template(owner));
  }

  #template(owner: string): ShipmentFeeTemplate {
    const { feeTemplates } = this.#entry(owner);
    if (!feeTemplates) throw new Error('The fee template has not been made');
    return feeTemplates;
  }

  #key(owner: string, kind: SourceKind): string {
    const stored = this.#entry(owner).keys?.[kind];
    if (stored === undefined) return this.#needs.sourceKeys[kind];
    try {
      return stored && this.#needs.encryption.decrypt(stored);
    } catch {
      // As good as none until its owner types it again: prices do without.
      return '';
    }
  }

  #newSources(owner: string, given: SourceKeys = {}): PricingSources {
    const { sourceUrls: urls, now } = this.#needs;
    const keys = {
      amap: given.amap ?? this.#key(owner, 'amap'),
      hsciq: given.hsciq ?? this.#key(owner, 'hsciq'),
    };
    return new PricingSources({ keys, urls, now });
  }

  #configFile(): string {
    return this.#needs.path ?? '内存配置';
  }

  #today(): string {
    return freightToday(new Date(this.#needs.now()));
  }

  #time(): string {
    return new Date(this.#needs.now()).toISOString();
  }
}
