import { z } from "zod";
import { PlannedDeletionSchema } from "./deletion-consent.ts";
import type { ImportStatistics } from "./import-statistics.ts";

/** What every event of an import says; `importId` ties the events of one import together. */
const AnyImportEventSchema = z.object({ importId: z.string(), vaultId: z.string(), timestamp: z.number() });

const DatastoreOfImportSchema = z.object({
  datastoreGuid: z.string().optional(),
  datastoreName: z.string(),
  datasourceName: z.string(),
  isUpdate: z.boolean(),
  /** Whether the inbox has asked for it. */
  inboxDispatched: z.boolean().optional(),
});

export const ImportTriggerSchema = z.enum(["user", "recovery-scan", "stall-watchdog"]);
export type ImportTrigger = z.infer<typeof ImportTriggerSchema>;

const CorrelationSchema = z.object({
  triggeredBy: z.string(),
  /** The scheduled task that asked for the import. */
  scheduleTaskId: z.string().optional(),
});

export const ImportStartedSchema = AnyImportEventSchema.extend(DatastoreOfImportSchema.shape).extend({
  pluginId: z.string(),
  /** The row of the datastore, once there is one. */
  datastoreId: z.int().optional(),
  source: z.string(),
  isReparse: z.boolean(),
  priorityTier: z.enum(["manual", "auto"]),
  triggeredBy: ImportTriggerSchema.optional(),
});
export type ImportStarted = z.infer<typeof ImportStartedSchema>;

export const ImportProgressSchema = AnyImportEventSchema.extend({
  stage: z.string(),
  /** 0 to 100. */
  progress: z.number(),
  message: z.string(),
  blocksProcessed: z.int().optional(),
  totalBlocks: z.int().optional(),
  priorityTier: z.enum(["manual", "auto"]).optional(),
  queuePosition: z.int().optional(),
  waitingOnGate: z.boolean().optional(),
});
export type ImportProgress = z.infer<typeof ImportProgressSchema>;

export const ImportCompletedSchema = AnyImportEventSchema.extend(DatastoreOfImportSchema.shape).extend({
  /** The GUID of the datastore. */
  datastoreId: z.string(),
  datastoreGuid: z.string(),
  /** Its row. */
  datastore: z.object({ _id: z.int() }).optional(),
  /** Without the time for which it had to wait. */
  durationMs: z.number(),
  statistics: z.custom<ImportStatistics>((value) => typeof value === "object" && value !== null),
  eventSequence: z.int().optional(),
  eventPackagePath: z.string().optional(),
  tempDbPath: z.string().optional(),
  correlation: CorrelationSchema,
});
export type ImportCompleted = z.infer<typeof ImportCompletedSchema>;

export const ImportFailedSchema = AnyImportEventSchema.extend(DatastoreOfImportSchema.shape).extend({
  /** Where the import had got to. */
  stage: z.string().optional(),
  /** Without the time for which it had to wait. */
  durationMs: z.number().optional(),
  error: z.object({
    message: z.string(),
    code: z.string().optional(),
    /** The same in words of our own, which quote nothing of the source: the history keeps them. */
    explanation: z.string().optional(),
    deletion: PlannedDeletionSchema.optional(),
  }),
  correlation: CorrelationSchema,
});
export type ImportFailed = z.infer<typeof ImportFailedSchema>;

/** The failure of an import that an earlier run of the application left unfinished. */
export const ImportInterruptedSchema = ImportFailedSchema.extend({
  datastoreId: z.int().optional(),
  reason: z.literal("interrupted"),
  triggeredBy: z.literal("recovery-scan"),
  /** Where the records of a first import come from. */
  source: z.string().optional(),
  /** How many blocks of a first import the vault holds already, until it is repeated or its datastore deleted. */
  blockCount: z.int().optional(),
});
export type ImportInterrupted = z.infer<typeof ImportInterruptedSchema>;

export const ImportCancelledSchema = AnyImportEventSchema.extend({ reason: z.string() });
export type ImportCancelled = z.infer<typeof ImportCancelledSchema>;

export const ImportSuspendedSchema = AnyImportEventSchema.extend({ progress: z.number() });
export const ImportResumedSchema = AnyImportEventSchema;
