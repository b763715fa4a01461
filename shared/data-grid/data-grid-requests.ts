import { z } from "zod";
import type { EntryCount } from "../datasources/entries-apart.ts";
import type { BlockRow } from "./block-row.ts";
import type { DocumentPage, TreeRow } from "./document-page.ts";
import type { UiActivity } from "./ui-activity.ts";
import type { UiBlock } from "./ui-block.ts";
import type { UiCollection } from "./ui-collection.ts";
import type { UiDatasource } from "./ui-datasource.ts";
import type { UiDatastore } from "./ui-datastore.ts";
import type { UiOperation } from "./ui-operation.ts";
import type { UiResource } from "./ui-resource.ts";
import { TREE_SCOPE_KINDS, type UiTreeBlock } from "./ui-tree-block.ts";

/** The rows that the window can page through, by the name under which it asks for them. */
export interface UiEntities {
  readonly blocks: UiBlock;
  readonly datastores: UiDatastore;
  readonly datasources: UiDatasource;
  readonly collections: UiCollection;
  readonly resources: UiResource;
  readonly activities: UiActivity;
  /** Of the database `EVENT_STORE`. */
  readonly "eventstore-operations": UiOperation;
}

/** What `database` says for the event store; a vault goes by its id. */
export const EVENT_STORE = "eventstore";

const FiltersSchema = z
  .array(z.object({ field: z.string(), operator: z.string(), value: z.unknown().optional() }))
  .readonly();
const SortsSchema = z.array(z.object({ field: z.string(), direction: z.enum(["asc", "desc"]) })).readonly();
const PageSchema = z.object({ limit: z.int().optional(), offset: z.int().optional() });

const RequestSchema = z.object({
  database: z.string().min(1),
  /** What shows the answer: a newer request of the same view replaces one that still waits. */
  view: z.string().optional(),
});
const EntityRequestSchema = RequestSchema.extend({ entity: z.string(), filters: FiltersSchema });

export const DataGridQueryRequestSchema = EntityRequestSchema.extend({
  sorts: SortsSchema,
  pagination: PageSchema.extend({
    cursor: z.string().optional(),
    cursorField: z.string().optional(),
    cursorDirection: z.enum(["after", "before"]).optional(),
  }),
});
export type DataGridQueryRequest = z.infer<typeof DataGridQueryRequestSchema>;

export const DataGridQueryResponseSchema = z.object({
  data: z.array(z.unknown()),
  totalCount: z.int(),
  hasMore: z.boolean(),
  nextCursor: z.string().optional(),
  queryOffset: z.int(),
});
export interface DataGridQueryResponse<Row = unknown> extends z.infer<typeof DataGridQueryResponseSchema> {
  data: Row[];
}

const TreeScopeSchema = EntityRequestSchema.extend({
  scopeKind: z.enum(TREE_SCOPE_KINDS),
  /** Null stands for the top level. */
  parentIds: z.array(z.union([z.number(), z.string(), z.null()])).readonly(),
  sorts: SortsSchema,
});
export const TreeChildrenRequestSchema = TreeScopeSchema.extend({ pagination: PageSchema });
export type TreeChildrenRequest = z.infer<typeof TreeChildrenRequestSchema>;
export interface TreeChildrenResponse {
  readonly data: readonly UiTreeBlock[];
  readonly totalCount: number;
  /** How much a search has found in all, however deep. Only at the top level. */
  readonly foundCount?: number;
  readonly hasMore: boolean;
  readonly nextOffset: number | null;
  readonly queryOffset: number;
}

/** Answered with a `TreeScopePosition`. */
export const TreeScopePositionRequestSchema = TreeScopeSchema.extend({
  targetId: z.union([z.number(), z.string()]),
  pageSize: z.int(),
});
export type TreeScopePositionRequest = z.infer<typeof TreeScopePositionRequestSchema>;

export interface DatabasesResponse {
  readonly databases: readonly { readonly id: string; readonly name: string; readonly type: "vault" }[];
}

export const FtsSearchRequestSchema = RequestSchema.extend({
  query: z.string(),
  /** None: the best matches first. */
  sorts: SortsSchema,
  pagination: z.object({ limit: z.int().min(1).max(1000), offset: z.int().min(0) }),
  isForPeople: z
    .boolean()
    .optional()
    .describe("Looks again whatever the accents if nothing is found, and puts the newest of equals first"),
  /**
   * "passages" alone hold all words, "entries" only in several passages, and "near" has most of the rarest words where
   * nothing holds all. Without it come passages, then entries, in one list with one count.
   */
  finds: z.enum(["passages", "entries", "near"]).optional(),
  countsEntries: z.boolean().optional(),
  snippetColumn: z.int().min(0).max(1).optional().describe("0 for the content, 1 for the properties"),
  snippetTokens: z.int().min(1).max(64).optional(),
  highlightStart: z.string().optional(),
  highlightEnd: z.string().optional(),
  filters: z
    .object({
      datastoreIds: z.array(z.union([z.number(), z.string()])).readonly(),
      datasourceIds: z.array(z.string()).readonly().describe("The names of datasources"),
      timeRange: z.object({ start: z.number(), end: z.number(), field: z.string() }),
    })
    .partial()
    .optional(),
});
export type FtsSearchRequest = z.infer<typeof FtsSearchRequestSchema>;

const FoundEntriesSchema = z.object({
  count: z.int(),
  isAll: z.boolean().describe("Otherwise there are more, which takes long to count"),
  datasourceNames: z.array(z.string()),
});
/** The conversations, notes and files to which the found blocks belong. */
export type FoundEntries = z.infer<typeof FoundEntriesSchema>;

export const FtsSearchResponseSchema = z.object({
  data: z.array(
    z.object({
      row: z.custom<UiBlock>(),
      snippet: z.string(),
      rank: z.number().describe("The lower, the better"),
      snippetColumn: z.int(),
      matchedColumns: z.array(z.string()),
      propertyMatches: z.array(z.object({ key: z.string(), value: z.string() })),
    }),
  ),
  totalCount: z.int(),
  hasMore: z.boolean(),
  nextOffset: z.int().optional(),
  normalizations: z.array(z.string()).optional().describe("How the query had to be changed"),
  entries: FoundEntriesSchema.optional().describe("If they were to be counted"),
});
export type FtsSearchResponse = z.infer<typeof FtsSearchResponseSchema>;

export const QueryGroupsRequestSchema = EntityRequestSchema.extend({
  groupField: z.string(),
  groupSort: z.string().optional().describe('"asc", "desc", "count-asc" or "count-desc"'),
});
export type QueryGroupsRequest = z.infer<typeof QueryGroupsRequestSchema>;

export const CountEntriesRequestSchema = RequestSchema;
/** Of each source that isn't being deleted. */
export interface CountedSource extends EntryCount {
  readonly datastoreId: number;
}

/** Answered with a `PositionResponse`. */
export const FindPositionRequestSchema = EntityRequestSchema.extend({
  blockId: z.string(),
  sorts: SortsSchema,
});
export type FindPositionRequest = z.infer<typeof FindPositionRequestSchema>;
export interface PositionResponse {
  /** From 0; -1 for what isn't there. */
  readonly offset: number;
  readonly found: boolean;
}

const DocumentPageSchema = RequestSchema.extend({
  maxDepth: z.int().min(0).optional(),
  limit: z.int().min(1).optional(),
  offset: z.int().min(0).optional(),
  filters: FiltersSchema.optional(),
});
export const GetDocumentRequestSchema = DocumentPageSchema.extend({
  rootId: z.string(),
  /** Of longer texts only the beginning is given. */
  maxTextLength: z.int().min(1).optional(),
});
export type GetDocumentRequest = z.infer<typeof GetDocumentRequestSchema>;
export interface GetDocumentResponse extends DocumentPage {
  /** Only on the page that it stands on. */
  readonly rootBlock: TreeRow | null;
}

/** Answered with a `BoundedSlicePage`. */
export const GetBoundedSliceRequestSchema = DocumentPageSchema.extend({
  targetBlockId: z.string(),
  sorts: SortsSchema.optional(),
  /** All blocks in one list, rather than as a tree. */
  flatten: z.boolean().optional(),
});
export type GetBoundedSliceRequest = z.infer<typeof GetBoundedSliceRequestSchema>;

export const GetRootDocumentsRequestSchema = RequestSchema.extend({ limit: z.int().min(1).optional() });
export type GetRootDocumentsRequest = z.infer<typeof GetRootDocumentsRequestSchema>;
export interface GetRootDocumentsResponse {
  readonly roots: readonly BlockRow[];
}

/** Answered with a `PositionResponse`. */
export const FindDocumentPositionRequestSchema = RequestSchema.extend({
  rootId: z.string(),
  blockId: z.string(),
  maxDepth: z.int().min(0).optional(),
  /** As in a bounded slice, rather than in the whole document. */
  bounded: z.boolean().optional(),
  flatten: z.boolean().optional(),
  sorts: SortsSchema.optional(),
});
export type FindDocumentPositionRequest = z.infer<typeof FindDocumentPositionRequestSchema>;

export const ExportDocumentRequestSchema = z.object({
  database: z.string().min(1),
  rootId: z.string(),
  datastoreId: z.int(),
  action: z.string().describe('"copy" for the clipboard; anything else asks for a file'),
  format: z.enum(["markdown", "json", "csv"]).optional().describe("Markdown unless something else is said"),
  documentTitle: z.string().optional(),
});
export type ExportDocumentRequest = z.infer<typeof ExportDocumentRequestSchema>;
export interface ExportDocumentResponse {
  /** False only for a document without blocks. */
  readonly success: boolean;
  readonly blockCount: number;
  readonly filePath?: string;
  /** Files that a saved document shows and that the vault has lost. */
  readonly missingFiles?: number;
  readonly cancelled?: true;
}

export const GetBlocksByIdsRequestSchema = z.object({
  /** None: all vaults of the user. */
  database: z.string().min(1).optional(),
  ids: z.array(z.string()).readonly().describe("The ids that the blocks have in their sources"),
  pagination: PageSchema.optional(),
});
export type GetBlocksByIdsRequest = z.infer<typeof GetBlocksByIdsRequestSchema>;
export interface GetBlocksByIdsResponse {
  readonly data: readonly UiBlock[];
  readonly totalCount: number;
  readonly hasMore: boolean;
  readonly queryOffset: number;
  readonly missingIds: readonly string[];
}

/** Says which answers of a database are stale. */
export const CacheInvalidationSchema = z.object({
  database: z.string(),
  entities: z.array(z.string()).readonly(),
  /** The rows that changed, if not any. */
  ids: z
    .array(z.union([z.string(), z.number()]))
    .readonly()
    .optional(),
  operation: z.string(),
  timestamp: z.number(),
});
export type CacheInvalidation = z.infer<typeof CacheInvalidationSchema>;
