import { z } from "zod";

export const InboxConfigSchema = z.object({
  vaultId: z.string(),
  enabled: z.boolean(),
  /** Null for the folder "Inbox" of the vault's own. */
  folderPath: z.string().nullable(),
  /** Epoch milliseconds, as all times of the inbox. */
  createdAt: z.int(),
  updatedAt: z.int(),
});
export type InboxConfig = z.infer<typeof InboxConfigSchema>;

/** What is absent stays as it is. */
export const InboxConfigPatchSchema = z.object({
  enabled: z.boolean().optional(),
  folderPath: z.string().min(1).nullable().optional(),
});
export type InboxConfigPatch = z.infer<typeof InboxConfigPatchSchema>;
