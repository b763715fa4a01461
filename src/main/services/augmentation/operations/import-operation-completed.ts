import { z } from "zod";
import { ImportCompletedSchema } from "../../../../../shared/imports/import-events.ts";

const { shape } = ImportCompletedSchema;
const count = z.number().optional();
const BlockChangesSchema = z.object({ blocksAdded: count, blocksModified: count, blocksDeleted: count });
const ActivitySchema = BlockChangesSchema.extend({ blocksTouched: count });

/** What operations read of an import that has ended, or of a datastore that went back to an earlier state. */
export const ImportOperationCompletedSchema = z.object({
  importId: shape.importId,
  vaultId: shape.vaultId,
  /** The datastore's GUID. */
  datastoreId: shape.datastoreId,
  datastoreName: shape.datastoreName,
  datasourceName: shape.datasourceName,
  isUpdate: shape.isUpdate,
  durationMs: shape.durationMs,
  /** Imports tell of much more, one level deeper. What no reader would notice counts here as well. */
  statistics: z
    .union([z.object({ activity: ActivitySchema }).transform(countAllChanges), BlockChangesSchema])
    .optional(),
  timestamp: shape.timestamp,
  correlation: shape.correlation,
  /** The import's temporary database, with its new blocks and what it changed. */
  tempDbPath: shape.tempDbPath,
  eventSequence: shape.eventSequence,
  /** Only when a datastore went back: operations hand it on in the job's source configuration. */
  reaugment: z.object({ rewindEventSequence: z.int() }).optional(),
});
export type ImportOperationCompleted = z.infer<typeof ImportOperationCompletedSchema>;

function countAllChanges({ activity }: { activity: z.infer<typeof ActivitySchema> }) {
  const { blocksTouched = 0, blocksModified = 0, ...others } = activity;
  return { ...others, blocksModified: blocksModified + blocksTouched };
}
