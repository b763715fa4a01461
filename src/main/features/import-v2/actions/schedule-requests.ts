import { z } from "zod";

const ScheduleSchema = z.object({
  cronExpression: z.string().min(1),
  timezone: z.string().optional(),
  humanReadable: z.string().optional(),
});

const CommonFields = {
  schedule: ScheduleSchema,
  /** The GUID of a datastore to keep up to date. A new one is made without it. */
  datastoreId: z.string().optional(),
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
    datasets: z.array(z.enum(["highlights", "reader"])),
  }),
  handleCreateLocalAiSchedule: z.object({
    ...OneDatastore,
    pluginId: z.string(),
    rootPath: z.string(),
    includeFamilies: z.array(z.string()).optional(),
  }),
} as const;

export type ScheduleRequests = {
  [Handler in keyof typeof SCHEDULE_REQUESTS]: z.infer<(typeof SCHEDULE_REQUESTS)[Handler]>;
};
