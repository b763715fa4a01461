import { z } from "zod";
import { VaultRepairIpcChannel } from "../../../../shared/channels/vault-repair.ts";
import { buildChannelConfig } from "../../interfaces/SubSystem/channel-config/build-channel-config.ts";

const VaultRequestSchema = z.object({ vaultId: z.string().min(1) });

export const VaultConditionSchema = z.object({
  /** "replaced": a new, empty database is in the place of a damaged one. */
  state: z.enum(["sound", "damaged", "newer", "replaced"]),
  /** The database's file, or the damaged one that is kept. */
  file: z.string(),
  /** Where the imports are. */
  folder: z.string(),
  /** When the copy was made that Kestrune can put back, in epoch milliseconds. */
  backupTime: z.number().optional(),
});

export type VaultCondition = z.infer<typeof VaultConditionSchema>;

export const vaultRepairChannelConfig = buildChannelConfig((channels) =>
  channels
    .withDirectResponseChannel(VaultRepairIpcChannel.EXAMINE, {
      requestSchema: VaultRequestSchema,
      responseSchema: VaultConditionSchema,
      description: "Find out whether a vault's database is sound",
    })
    .withDirectResponseChannel(VaultRepairIpcChannel.PUT_BACKUP_BACK, {
      requestSchema: VaultRequestSchema,
      responseSchema: z.object({ keptPath: z.string() }),
      description: "Put a copy in the place of a damaged database and start again",
    }),
);
