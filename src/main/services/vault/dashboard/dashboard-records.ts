import { z } from "zod";
import { EntryChangesSchema } from "../../../../../shared/imports/entry-changes.ts";

const Count = z.int();
const EpochMs = z.number();

export const DashboardStatsSchema = z.object({
  totalBlocks: Count,
  totalDatastores: Count,
  totalDatasources: Count,
  /** Events of the last 24 hours. */
  recentActivity: Count,
  blocksAddedToday: Count,
  blocksChangedToday: Count,
});
export type VaultDashboardStats = z.infer<typeof DashboardStatsSchema>;

export const DatasourceBreakdownSchema = z.object({
  items: z.array(
    z.object({
      datasourceId: Count,
      datasourceName: z.string(),
      datasourceType: z.literal("import"),
      blockCount: Count,
      datastoreName: z.null(),
    }),
  ),
  totalBlocks: Count,
});
export type DatasourceBreakdown = z.infer<typeof DatasourceBreakdownSchema>;

export const DatastoreBreakdownSchema = z.object({
  items: z.array(
    z.object({
      datastoreId: Count,
      datastoreGuid: z.string(),
      datastoreName: z.string(),
      datastoreStatus: z.string(),
      blockCount: Count,
      lastModified: EpochMs,
    }),
  ),
  totalBlocks: Count,
});
export type DatastoreBreakdown = z.infer<typeof DatastoreBreakdownSchema>;

const ActivityTrendPointSchema = z.object({
  /** The local date, as "YYYY-MM-DD". */
  date: z.string(),
  /** The midnight with which it begins. */
  timestamp: EpochMs,
  added: Count,
  updated: Count,
  deleted: Count,
  /** The same in entries, as far as it is known. */
  entries: EntryChangesSchema.pick({ added: true, changed: true, removed: true }),
});
export type ActivityTrendPoint = z.infer<typeof ActivityTrendPointSchema>;

export const ActivityTrendSchema = z.object({
  items: z.array(ActivityTrendPointSchema),
  totalAdded: Count,
  totalUpdated: Count,
  totalDeleted: Count,
  /** Up to then, entries of some events are missing. Null where none are. */
  entriesCountedSince: EpochMs.nullable(),
});
export type ActivityTrend = z.infer<typeof ActivityTrendSchema>;

const MAX_FEED_PAGE = 1000;

export const ActivityFeedRequestSchema = z.object({
  filters: z
    .object({
      eventTypes: z.array(z.string()).optional(),
      dateRange: z.object({ start: EpochMs, end: EpochMs }).optional(),
      datastoreGuid: z.string().optional(),
      datastoreId: Count.optional(),
    })
    .optional(),
  pagination: z.object({ limit: Count.min(0).max(MAX_FEED_PAGE), offset: Count.min(0) }).optional(),
});
export type ActivityFeedRequest = z.infer<typeof ActivityFeedRequestSchema>;

const ActivityFeedEventSchema = z.object({
  id: Count,
  guid: z.string(),
  type: z.string(),
  ctime: EpochMs,
  datastoreId: Count.nullable(),
  datastoreName: z.string().nullable(),
  datasourceName: z.string().nullable(),
  datastoreGuid: z.string().nullable(),
  addedBlocks: Count,
  changedBlocks: Count,
  deletedBlocks: Count,
  reparsedBlocks: Count,
  exportedBlocks: Count,
  filesCreated: Count,
  /** Null for older events of which it isn't known, and where none can change. */
  entries: EntryChangesSchema.nullable(),
  /** How faithfully the vault shows what was imported, from "A" to "D". It is found out after the import. */
  grade: z.string().nullable(),
  summary: z.string(),
});
export type ActivityFeedEvent = z.infer<typeof ActivityFeedEventSchema>;

export const ActivityFeedSchema = z.object({
  events: z.array(ActivityFeedEventSchema),
  totalCount: Count,
  hasMore: z.boolean(),
});
export type ActivityFeed = z.infer<typeof ActivityFeedSchema>;
