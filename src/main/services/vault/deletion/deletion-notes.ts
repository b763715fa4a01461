import { join } from "node:path";
import { z } from "zod";
import { VaultNotes } from "./vault-notes.ts";

const DeletionNoteSchema = z.object({
  vaultId: z.string(),
  /** Scheduled imports that are switched off for the time of the deletion. */
  suspendedTaskIds: z.array(z.string()).default([]),
  /** All schedules of the vault. */
  taskIds: z.array(z.string()).default([]),
  /** From then on there is no way back. */
  isDatabaseGoing: z.boolean().default(false),
  /** Of its records nothing is left but what was said and done about them, which may still have to be forgotten. */
  isGone: z.boolean().default(false),
  /** Earlier versions have noted here where the vault's files were. */
  files: z.object({ dataPath: z.string() }).optional(),
});
export type DeletionNote = z.infer<typeof DeletionNoteSchema>;

/** Which vaults are being deleted, for the next start if the application is killed meanwhile. */
export class DeletionNotes extends VaultNotes<DeletionNote, z.input<typeof DeletionNoteSchema>> {
  constructor(appDataPath: string) {
    super(join(appDataPath, "config", "vault-deletions"), DeletionNoteSchema);
  }
}
