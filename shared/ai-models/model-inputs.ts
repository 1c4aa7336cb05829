import { z } from 'zod';
import { idSchema } from '../ids.ts';
import { httpUrlSchema } from '../settings/workbench-settings.ts';

const nameSchema = z.string().trim().min(1).max(80);
const modelSchema = z.string().trim().min(1).max(120);

/** Keys are copied from web pages, which add what nobody sees and no request can carry. */
const apiKeySchema = z
  .string()
  .overwrite((key) => key.replace(/[^ -~]/g, ''))
  .trim();

/** What a connection test needs. */
export const modelCredentialsSchema = z.strictObject({
  baseUrl: httpUrlSchema,
  apiKey: apiKeySchema.min(1).max(4096),
  model: modelSchema,
});
export type ModelCredentials = z.infer<typeof modelCredentialsSchema>;

/** With the receipt of the test that these credentials have passed. */
export const modelSetupSchema = modelCredentialsSchema.extend({ name: nameSchema, receipt: idSchema });
export type ModelSetup = z.infer<typeof modelSetupSchema>;

/** Without a key, the stored one stays. */
export const modelEditSchema = modelCredentialsSchema.extend({
  name: nameSchema,
  apiKey: apiKeySchema.max(4096).optional(),
});
export type ModelEdit = z.infer<typeof modelEditSchema>;

/** A model service that is added without a test. */
export const newModelSchema = z.object({
  name: nameSchema,
  baseUrl: z.url(),
  apiKey: z.string().min(1).max(500),
  model: modelSchema,
});
export type NewModel = z.infer<typeof newModelSchema>;

export const defaultModelSchema = z.strictObject({ providerId: idSchema });
export const endpointAccessSchema = z.strictObject({ allowPrivateAiEndpoints: z.boolean() });

/** Whether an owner's model services may stand in private networks. */
export interface AiEndpointAccess {
  allowPrivateAiEndpoints: boolean;
  /** The deployment allows it to everybody: the owner's choice changes nothing. */
  managedByDeployment: boolean;
}

export type ModelTestResult =
  | {
      ok: true;
      /** Lets a model service be set up with the credentials that were tested. */
      receipt?: string;
    }
  | { ok: false; error: string };
