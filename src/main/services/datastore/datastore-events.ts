/*
 * Declares what each datastore event carries, as zod schemas, and turns that table into the
 * channel list the event system takes. Small base schemas hold the fields that recur, and the rows
 * of `EVENTS` extend them with their own. `datastoreEventChannels` then walks the table once,
 * gives every event medium priority, and adds a renderer channel with the event's own name unless
 * the event is listed in `OWN_AFFAIRS`. A new event therefore needs a row in `EVENTS`, and it
 * reaches the window without further work.
 */
import { z } from "zod";
import { DatastoreEventType } from "../../../../shared/channels/datastore.ts";
import type { EventChannelConfig } from "../../interfaces/SubSystem/channel-config/subsystem-channel-config.ts";
import { AiAccessSchema } from "./datastore-records.ts";
import { BulkDeleteItemResultSchema } from "./datastore-requests.ts";

/**
 * Zero passes, as when nothing was pruned; -1 and 1.5 are rejected.
 */
const Count = z.int().min(0);
/**
 * Base of the schemas below that stand for whole events, so a payload without a numeric
 * `timestamp` fails for each of them.
 */
const TimedSchema = z.object({ timestamp: z.number() });
const OfDatastoreSchema = TimedSchema.extend({ datastoreId: z.int() });
/**
 * Has no timestamp of its own. Its `shape` is merged into a timed schema with `extend`, which
 * keeps the fields already there and adds `error`.
 */
const FailureSchema = z.object({ error: z.string() });
/**
 * Carries guid and name along with the id, so that a listener can still name a datastore after its
 * deletion without looking it up.
 */
const NamedSchema = z.object({ _id: z.int(), guid: z.string(), name: z.string() });

/**
 * Common to the started, progress, completed and failed events of one deletion. Guid and name may
 * be missing, so listeners can rely on `datastoreId` alone. `blocked` is either `true` or absent;
 * `false` does not pass.
 */
const DeletionSchema = OfDatastoreSchema.extend({
  datastoreGuid: z.string().optional(),
  datastoreName: z.string().optional(),
  /** Something else works on the datastore, so nothing was deleted. */
  blocked: z.literal(true).optional(),
});
/**
 * Names the task instead of a datastore, since one run covers several.
 */
const BulkDeletionSchema = TimedSchema.extend({ taskId: z.string() });
/**
 * Pruning is reported per vault; `TailPruneSchema` narrows it to one datastore by its guid, not by
 * its numeric id.
 */
const PruneSchema = TimedSchema.extend({ vaultId: z.string() });
const TailPruneSchema = PruneSchema.extend({ datastoreGuid: z.string(), rewindTipSequence: z.int() });

const ServiceErrorEventSchema = TimedSchema.extend(FailureSchema.shape);
const DatastoreCreatedEventSchema = TimedSchema.extend({ datastore: NamedSchema });
/**
 * Access is set on the datasource here, so no `datastoreId` is sent; a listener has to apply it to
 * the datastores of that source itself.
 */
const DatasourceAiAccessUpdatedEventSchema = TimedSchema.extend({
  vaultId: z.string(),
  datasourceId: z.int(),
  aiAccess: AiAccessSchema,
});

/**
 * Union of the values, not the key names, of `DatastoreEventType`, because the values are what the
 * table is keyed by.
 */
type DatastoreEvent = (typeof DatastoreEventType)[keyof typeof DatastoreEventType];

/**
 * Each row is a description followed by a schema, and the mapping below takes them apart by
 * position, so their order matters. `satisfies` checks the rows against `DatastoreEvent` without
 * widening the type of the table.
 */
const EVENTS = {
  [DatastoreEventType.SERVICE_INITIALIZED]: ["Datastores can be asked for", TimedSchema],
  [DatastoreEventType.SERVICE_ERROR]: ["The datastore service failed", ServiceErrorEventSchema],
  [DatastoreEventType.DATASTORE_CREATED]: ["Datastore created", DatastoreCreatedEventSchema],
  [DatastoreEventType.DATASTORE_UPDATED]: [
    "Datastore changed",
    OfDatastoreSchema.extend({ updates: z.record(z.string(), z.unknown()) }),
  ],
  [DatastoreEventType.DATASTORE_DELETED]: [
    "Datastore deleted",
    TimedSchema.extend({ datastore: NamedSchema }),
  ],
  [DatastoreEventType.AI_ACCESS_UPDATED]: [
    "Datastore opened or closed to the AI",
    OfDatastoreSchema.extend({ vaultId: z.string(), aiAccess: AiAccessSchema }),
  ],
  [DatastoreEventType.DATASOURCE_AI_ACCESS_UPDATED]: [
    "Datasource opened or closed to the AI",
    DatasourceAiAccessUpdatedEventSchema,
  ],
  [DatastoreEventType.RENAME_STARTED]: [
    "Renaming started",
    OfDatastoreSchema.extend({ newName: z.string() }),
  ],
  [DatastoreEventType.RENAME_COMPLETED]: [
    "Datastore renamed",
    OfDatastoreSchema.extend({ oldName: z.string(), newName: z.string() }),
  ],
  [DatastoreEventType.RENAME_FAILED]: ["Renaming failed", OfDatastoreSchema.extend(FailureSchema.shape)],
  [DatastoreEventType.DELETE_STARTED]: ["Deletion started", DeletionSchema],
  [DatastoreEventType.DELETE_PROGRESS]: [
    "Deletion goes on",
    DeletionSchema.extend({ deletedBlocks: Count, totalBlocks: Count, percentage: z.int().min(0).max(100) }),
  ],
  [DatastoreEventType.DELETE_COMPLETED]: [
    "Deletion completed",
    DeletionSchema.extend({ blocksDeleted: Count.optional(), triggeredBy: z.string().optional() }),
  ],
  [DatastoreEventType.DELETE_FAILED]: [
    "Deletion failed",
    DeletionSchema.extend({
      error: z.string(),
      errorCode: z.string().optional(),
      conflict: z
        .object({
          operationType: z.string(),
          correlation: z.string(),
          summary: z.string().nullable(),
          startedAt: z.number(),
        })
        .optional(),
    }),
  ],
  [DatastoreEventType.BULK_DELETE_PROGRESS]: [
    "Deletion of several datastores goes on",
    BulkDeletionSchema.extend({
      completedCount: Count,
      totalCount: Count,
      currentName: z.string(),
      failedCount: Count,
    }),
  ],
  [DatastoreEventType.BULK_DELETE_COMPLETED]: [
    "Deletion of several datastores completed",
    BulkDeletionSchema.extend({
      totalRequested: Count,
      totalDeleted: Count,
      totalFailed: Count,
      results: z.array(BulkDeleteItemResultSchema),
    }),
  ],
  [DatastoreEventType.BULK_DELETE_FAILED]: [
    "Deletion of several datastores failed",
    BulkDeletionSchema.extend(FailureSchema.shape),
  ],
  [DatastoreEventType.REWIND_COMPLETED]: [
    "Datastore taken back to an earlier state",
    TimedSchema.extend({
      vaultId: z.string(),
      datastoreGuid: z.string(),
      newEventSequence: z.int(),
      targetSequence: z.int(),
    }),
  ],
  [DatastoreEventType.PRUNE_STARTED]: [
    "Removal of old snapshots started",
    PruneSchema.extend({ datastoreGuids: z.array(z.string()).optional() }),
  ],
  [DatastoreEventType.PRUNE_COMPLETED]: [
    "Removal of old snapshots completed",
    PruneSchema.extend({
      datastoresProcessed: Count,
      prunedCount: Count,
      refusedCount: Count,
      reclaimedBytes: Count,
      errorCount: Count,
    }),
  ],
  [DatastoreEventType.PRUNE_FAILED]: [
    "Removal of old snapshots failed",
    PruneSchema.extend(FailureSchema.shape),
  ],
  [DatastoreEventType.TAIL_PRUNE_STARTED]: ["Removal of files of earlier imports started", TailPruneSchema],
  [DatastoreEventType.TAIL_PRUNE_COMPLETED]: [
    "Removal of files of earlier imports completed",
    TailPruneSchema.extend({
      snapshotPrunedCount: Count,
      dataArchivePrunedCount: Count,
      skippedCount: Count,
      errorCount: Count,
      reclaimedBytes: Count,
    }),
  ],
  [DatastoreEventType.TAIL_PRUNE_FAILED]: [
    "Removal of files of earlier imports failed",
    TailPruneSchema.extend(FailureSchema.shape),
  ],
} satisfies Record<DatastoreEvent, readonly [description: string, schema: z.ZodType]>;

/**
 * Typed as plain strings because `Object.entries` gives its keys as `string`, which `includes`
 * would refuse on a list of literal types. For these two the spread below receives `false` and
 * adds nothing, so `rendererChannel` is absent, not `undefined`.
 */
const OWN_AFFAIRS: readonly string[] = [
  DatastoreEventType.SERVICE_INITIALIZED,
  DatastoreEventType.SERVICE_ERROR,
];

/** How each event of the datastores travels. The window hears of all that happens to datastores. */
export const datastoreEventChannels: readonly (readonly [eventName: string, EventChannelConfig])[] =
  Object.entries(EVENTS).map(([eventName, [description, schema]]) => [
    eventName,
    {
      priority: "medium",
      description,
      schema,
      ...(!OWN_AFFAIRS.includes(eventName) && { rendererChannel: eventName }),
    },
  ]);
