import { z } from "zod";

export const READWISE_DATASET_NAMES = ["highlights", "reader"] as const;
export type ReadwiseDataset = (typeof READWISE_DATASET_NAMES)[number];

/** What the creation of a schedule needs to know, by the handler that creates it. Built at the first use. */
export const SCHEDULE_REQUESTS = {
  handleCreateRoamSchedule: z.lazy(() =>
    z.object({
      ...describeSeveralDatastores(),
      selection: z.discriminatedUnion("type", [
        z.object({ type: z.literal("all") }),
        z.object({ type: z.literal("selected"), graphNames: z.array(z.string()) }),
      ]),
    }),
  ),
  handleCreateIMessageSchedule: z.lazy(() =>
    z.object({ ...describeOneDatastore(), dbPath: z.string().optional() }),
  ),
  handleCreateFilesystemSchedule: z.lazy(() =>
    z.object({
      ...describeOneDatastore(),
      rootPath: z.string(),
      includeHidden: z.boolean().optional(),
      treatPackageBundlesAsFolders: z.boolean().optional(),
    }),
  ),
  handleCreateAppleNotesSchedule: z.lazy(() =>
    z.object({ ...describeOneDatastore(), databasePath: z.string().optional() }),
  ),
  handleCreateReadwiseSchedule: z.lazy(() =>
    z.object({ ...describeSeveralDatastores(), datasets: z.array(z.enum(READWISE_DATASET_NAMES)) }),
  ),
  handleCreateChromiumBookmarksSchedule: z.lazy(() =>
    z.object({ ...describeOneDatastore(), profilePath: z.string() }),
  ),
  handleCreateLocalAiSchedule: z.lazy(() =>
    z.object({
      ...describeOneDatastore(),
      /** That of the importer, "codex-local" or "claude-code-local". */
      pluginId: z.string(),
      rootPath: z.string(),
      includeFamilies: z.array(z.string()).optional(),
    }),
  ),
} as const;

function describeOneDatastore() {
  const datastoreConfig = z.object({ name: z.string(), description: z.string().default("") });
  return { ...describeSchedule(), datastoreConfig };
}

function describeSeveralDatastores() {
  const datastoreConfig = z.object({ namePrefix: z.string(), description: z.string().default("") });
  return { ...describeSchedule(), datastoreConfig };
}

function describeSchedule() {
  return {
    schedule: z.object({
      cronExpression: z.string().min(1),
      /** The zone in which the expression is meant: an IANA name, or "local" for the machine's own. */
      timezone: z.string().optional(),
      humanReadable: z.string().optional(),
    }),
    datastoreId: z
      .string()
      .min(1)
      .optional()
      .describe("The datastore to keep up to date, by its guid or its number. A new one is made without it"),
    /** True when absent. */
    runImmediately: z.boolean().optional(),
  };
}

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
