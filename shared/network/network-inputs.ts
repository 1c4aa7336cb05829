import { z } from 'zod';
import { networkModes } from './network-status.ts';

const proxyUrl = z.string().max(2048);

/** Without a mode the address is the user's own proxy, and an empty one a direct connection. */
export const networkProxySchema = z.strictObject({ proxyUrl, mode: z.enum(networkModes).optional() });

/** What is left out is tested as it is saved. */
export const networkTestSchema = z.strictObject({
  proxyUrl: proxyUrl.optional(),
  mode: z.enum(networkModes).optional(),
  target: z.enum(['whatsapp', 'all']).optional(),
});
