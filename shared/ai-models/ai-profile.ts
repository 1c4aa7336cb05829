/** A model service of an owner. Its key never leaves the server. */
export interface AiProfile {
  id: string;
  name: string;
  kind: 'openai' | 'mock';
  baseUrl: string | null;
  apiKeyMask: string | null;
  model: string;
  enabled: boolean;
  lastTestStatus: 'untested' | 'success' | 'failed';
  lastTestError: string | null;
  createdAt: string;
  updatedAt: string;
}
