import { z } from "zod";
import { VaultRepairIpcChannel } from "../../../../shared/channels/vault-repair.ts";
import { RecordCountSchema } from "../../../../shared/vaults/written-records.ts";
import { buildChannelConfig } from "../../interfaces/SubSystem/channel-config/build-channel-config.ts";

const VaultRequestSchema = z.object({ vaultId: z.string().min(1) });

export const VaultConditionSchema = z.object({
  /**
   * "outdated": the database is of an older version, and nobody opens it until it is upgraded. "emptied": a new,
   * empty one is in the place of one that was gone.
   */
  state: z.enum(["sound", "damaged", "newer", "outdated", "emptied"]),
  /** Why an outdated database could not be upgraded. Missing while that is tried. */
  obstacle: z.string().optional(),
  /** The database's. */
  file: z.string(),
  /** Where the imports are. */
  folder: z.string(),
  /** When the copy was made that Kestrune can put back, in epoch milliseconds. */
  backupTime: z.number().optional(),
});

export type VaultCondition = z.infer<typeof VaultConditionSchema>;

export const RebuildableVaultSchema = z.object({
  /** Those that a rebuild brings back. */
  sources: z.array(
    z.object({
      guid: z.string(),
      name: z.string(),
      datasourceName: z.string(),
      blockCount: z.int(),
      /** Otherwise it comes from the old database, without its files. */
      isInFolder: z.boolean(),
    }),
  ),
  /** How many of them the vault's database lacks. */
  missingCount: z.int(),
  /** What there is in the database, from which a rebuild takes it. Null where nothing of it can be read. */
  records: z.array(RecordCountSchema).nullable(),
  /** When the copy of the database was made that has it, if the database itself can't be read. */
  copyTime: z.number().optional(),
  /** Whether the database was missing. */
  isDatabaseLost: z.boolean(),
});

export type RebuildableVault = z.infer<typeof RebuildableVaultSchema>;

export const vaultRepairChannelConfig = buildChannelConfig((channels) =>
  channels
    .withDirectResponseChannel(VaultRepairIpcChannel.EXAMINE, {
      requestSchema: VaultRequestSchema,
      responseSchema: VaultConditionSchema,
      description: "Find out whether a vault's database is sound",
    })
    .withDirectResponseChannel(VaultRepairIpcChannel.LIST_REBUILDABLE, {
      requestSchema: VaultRequestSchema,
      responseSchema: RebuildableVaultSchema,
      description: "Find out what could be rebuilt from a vault's folder",
    })
    .withDirectResponseChannel(VaultRepairIpcChannel.UPGRADE, {
      requestSchema: VaultRequestSchema,
      responseSchema: VaultConditionSchema,
      description: "Try again to bring a vault's database to the newest version",
    })
    .withDirectResponseChannel(VaultRepairIpcChannel.PUT_BACKUP_BACK, {
      requestSchema: VaultRequestSchema,
      // Without a path, the user didn't want to start again now.
      responseSchema: z.object({ keptPath: z.string().optional() }),
      description: "Put a copy in the place of a damaged database and start again",
    }),
);
