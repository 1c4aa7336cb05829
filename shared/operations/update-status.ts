import { z } from 'zod';

const notesSchema = z.string().max(2000);

/** What the owner's feed says about the newest version. */
export const updateManifestSchema = z.strictObject({
  version: z.string().regex(/^\d+\.\d+\.\d+(-[0-9A-Za-z.-]+)?$/),
  notes: z.union([notesSchema.transform((text) => [text]), z.array(notesSchema).max(50)]),
  url: z.string().refine((url) => URL.parse(url)?.protocol === 'https:', '安装包地址须使用 HTTPS'),
  mandatory: z.boolean().default(false),
});
export type UpdateManifest = z.infer<typeof updateManifestSchema>;

/** The result of an owner's last check. */
export interface UpdateStatus {
  state: 'unconfigured' | 'latest' | 'available' | 'error';
  currentVersion: string;
  /** Absent when nothing was asked. */
  checkedAt?: string;
  manifest?: UpdateManifest;
  message: string;
}
