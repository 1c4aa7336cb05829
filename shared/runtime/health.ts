/** How the API server is doing, told without a login. The ports are absent when they can't be read. */
export interface Health {
  /** "ok" or "ready" while the server can serve. */
  status: string;
  ready: boolean;
  database: string;
  apiPort?: number;
  requestedApiPort?: number;
  webPort?: number;
  requestedWebPort?: number;
}

/** Which channels and integrations the API server offers. */
export interface Capabilities {
  externalCrmConfigured: boolean;
  demoProviderEnabled: boolean;
  officialOnly: boolean;
  providers: { demo: boolean; whatsapp_web: boolean; meta: boolean };
}
