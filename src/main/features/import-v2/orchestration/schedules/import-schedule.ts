import { z } from "zod";
import { READWISE_DATASET_NAMES } from "../../../../../../shared/imports/schedule-requests.ts";

export const SCHEDULED_UPDATE_ACTION_ID = "import.scheduledUpdate";
export const IMPORT_TASK_KIND = "import";

/** What a scheduled import knows from run to run. Other keys stay as they are. Built at the first use. */
export const BaseDatastoreImportScheduleSchema = z.lazy(() =>
  z
    .looseObject({
      vaultId: z.string(),
      /** The id of the importer. */
      datasourceName: z.string(),
      /** The GUID of the datastore that is kept up to date. Absent until the first run has made it. */
      datastoreId: z.string().optional(),
      source: z.looseObject({
        type: z.string(),
        path: z.string().optional(),
        location: z.string().optional(),
      }),
      pluginConfig: z.record(z.string(), z.unknown()).optional(),
      datastoreConfig: z.looseObject({ name: z.string(), description: z.string().optional() }),
      /** Only shown: the scheduler has its own. Absent where somebody asks for a single update. */
      schedule: z.looseObject({}).optional(),
      version: z.number().optional(),
      lastExecution: z.looseObject({}).optional(),
      /** Of Roam: the latest backup of this graph is imported. */
      graphName: z.string().optional(),
      /** Of Readwise, like the next one. */
      dataset: z.enum(READWISE_DATASET_NAMES).optional(),
      /** ISO 8601. Only what has changed since is fetched. */
      updatedAfter: z.string().optional(),
      regionScope: z.object({ rootId: z.int() }).optional(),
      /**
       * The import that was to make the datastore, as long as it has not come to a good end. The datastore bears its id,
       * so the next run goes on with it rather than making another one.
       */
      firstImportId: z.string().optional(),
      /** Said of one run. */
      _triggeredBy: z.enum(["cron", "manual"]).optional(),
      _taskId: z.string().optional(),
    })
    .superRefine(({ regionScope, datasourceName }, context) => {
      if (!regionScope || datasourceName === "filesystem") return;
      const message = `regionScope is only valid for the 'filesystem' datasource (got '${datasourceName}'). A region-scoped reconcile of any other datasource would silently drop the scope and reconcile the whole datastore.`;
      context.addIssue({ code: "custom", path: ["regionScope"], message });
    }),
);

export type BaseDatastoreImportSchedule = z.infer<typeof BaseDatastoreImportScheduleSchema>;
