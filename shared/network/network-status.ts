/** How an owner's accounts reach WhatsApp and Meta. "automatic" takes what the system says. */
export const networkModes = ['automatic', 'manual', 'direct'] as const;
export type NetworkMode = (typeof networkModes)[number];

export type NetworkTarget = 'whatsapp' | 'meta';
export type NetworkSource = 'settings' | 'environment' | 'direct';

export interface NetworkStatus {
  configured: boolean;
  mode: NetworkMode;
  /** As the owner saved it, to be edited: with user name and password. */
  proxyUrl: string;
  configFile: string;
  whatsapp: NetworkRoute;
  meta: NetworkRoute;
}

export interface NetworkRoute {
  /** For the eye: without user name and password. */
  address: string;
  source: NetworkSource;
}

export interface NetworkTestResult {
  target: NetworkTarget;
  url: string;
  ok: boolean;
  /** Absent when no answer came. */
  status?: number;
  elapsedMs: number;
  message: string;
}
