import { z } from "zod";

const ScheduleSchema = z.object({
  cronExpression: z.string().min(1),
  /** The zone in which the expression is meant: an IANA name, or "local" for the machine's own. */
  timezone: z.string().optional(),
  humanReadable: z.string().optional(),
});

const CommonFields = {
  schedule: ScheduleSchema,
  /** The GUID of a datastore to keep up to date. A new one is made without it. */
  datastoreId: z.string().min(1).optional(),
  /** True when absent. */
  runImmediately: z.boolean().optional(),
};
const OneDatastore = {
  ...CommonFields,
  datastoreConfig: z.object({ name: z.string(), description: z.string().default("") }),
};
const SeveralDatastores = {
  ...CommonFields,
  datastoreConfig: z.object({ namePrefix: z.string(), description: z.string().default("") }),
};

export const READWISE_DATASET_NAMES = ["highlights", "reader"] as const;
export type ReadwiseDataset = (typeof READWISE_DATASET_NAMES)[number];

/** What the creation of a schedule needs to know, by the handler that creates it. */
export const SCHEDULE_REQUESTS = {
  handleCreateRoamSchedule: z.object({
    ...SeveralDatastores,
    selection: z.discriminatedUnion("type", [
      z.object({ type: z.literal("all") }),
      z.object({ type: z.literal("selected"), graphNames: z.array(z.string()) }),
    ]),
  }),
  handleCreateIMessageSchedule: z.object({ ...OneDatastore, dbPath: z.string().optional() }),
  handleCreateFilesystemSchedule: z.object({
    ...OneDatastore,
    rootPath: z.string(),
    includeHidden: z.boolean().optional(),
    treatPackageBundlesAsFolders: z.boolean().optional(),
  }),
  handleCreateAppleNotesSchedule: z.object({ ...OneDatastore, databasePath: z.string().optional() }),
  handleCreateReadwiseSchedule: z.object({
    ...SeveralDatastores,
    datasets: z.array(z.enum(READWISE_DATASET_NAMES)),
  }),
  handleCreateLocalAiSchedule: z.object({
    ...OneDatastore,
    /** That of the importer, "codex-local" or "claude-code-local". */
    pluginId: z.string(),
    rootPath: z.string(),
    includeFamilies: z.array(z.string()).optional(),
  }),
} as const;

export type ScheduleHandlerName = keyof typeof SCHEDULE_REQUESTS;

/** As they are after validation. */
export type ScheduleRequests = {
  [Handler in ScheduleHandlerName]: z.output<(typeof SCHEDULE_REQUESTS)[Handler]>;
};

/** What the window sends. */
export type ScheduleRequestInputs = {
  [Handler in ScheduleHandlerName]: z.input<(typeof SCHEDULE_REQUESTS)[Handler]>;
};

/** Whether a schedule was created. Its first import, which may start at once, is not waited for. */
export type ScheduleCreation =
  | {
      readonly success: true;
      /** That of the request. */
      readonly datastoreId?: string;
      /** ISO 8601. */
      readonly nextRunTime?: string;
      readonly taskId?: string;
      /** One for each Roam graph or Readwise dataset, in place of `taskId`. */
      readonly taskIds?: readonly string[];
      readonly count?: number;
      /** Roam graphs that the vault holds already. */
      readonly skippedGraphNames?: readonly string[];
      readonly skippedCount?: number;
    }
  | {
      readonly success: false;
      readonly error: string;
      readonly skippedGraphNames?: readonly string[];
      readonly skippedCount?: number;
    };
