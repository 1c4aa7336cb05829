import type { AppConfig } from '../config.ts';
import type { ChannelServices } from '../providers/channel-services.ts';
import { DemoProvider } from '../providers/demo-provider.ts';
import type { MetaNeeds } from '../providers/meta/channel.ts';
import { MetaProvider } from '../providers/meta-provider.ts';
import { ProviderManager } from '../providers/provider-manager.ts';
import type { WhatsAppWebNeeds } from '../providers/whatsapp-web/sessions.ts';
import { WhatsAppWebProvider } from '../providers/whatsapp-web-provider.ts';

export function buildChannels(
  services: { config: AppConfig } & ChannelServices & WhatsAppWebNeeds & MetaNeeds,
) {
  const { enableDemoProvider: demoProviderEnabled, officialOnly } = services.config;
  const demo = new DemoProvider(services);
  const whatsAppWeb = new WhatsAppWebProvider(services);
  const meta = new MetaProvider(services);
  const channels = new ProviderManager({
    repository: services.repository,
    providers: { demo, whatsapp_web: whatsAppWeb, meta },
    demoProviderEnabled,
    officialOnly,
  });
  return { demo, whatsAppWeb, meta, channels };
}
