import { z } from "zod";

/** Grows when the files of a data folder are laid out in another way. */
export const VAULT_DIR_SCHEMA_VERSION = "1";

/** Describes a vault's data folder, so that it can be told what it holds when the vault's database is gone. */
export const VaultManifestSchema = z.object({
  // The first manifests were written with a number.
  directorySchemaVersion: z.union([z.string(), z.int().transform(String)]),
  schemaVersion: z.string(),
  vaultId: z.string(),
  vaultName: z.string(),
  createdAt: z.string(),
  lastUpdatedAt: z.string(),
  datastores: z.array(
    z.object({
      guid: z.string(),
      datasourceName: z.string(),
      eventCount: z.int(),
      lastEventSequence: z.int(),
      blockCount: z.int(),
    }),
  ),
});

export type VaultManifest = z.infer<typeof VaultManifestSchema>;
export type VaultManifestDatastore = VaultManifest["datastores"][number];
