import { z } from "zod";
import {
  BlockStackIpcChannel,
  DataGridEventType,
  DataGridIpcChannel,
  DataGridRendererChannel,
  DocumentIpcChannel,
} from "../../../../shared/channels/data-grid.ts";
import {
  CacheInvalidationSchema,
  CountEntriesRequestSchema,
  type CountedSource,
  DataGridQueryRequestSchema,
  DataGridQueryResponseSchema,
  ExportDocumentRequestSchema,
  type ExportDocumentResponse,
  FindDocumentPositionRequestSchema,
  FindPositionRequestSchema,
  FtsSearchRequestSchema,
  FtsSearchResponseSchema,
  GetBlocksByIdsRequestSchema,
  type GetBlocksByIdsResponse,
  GetBoundedSliceRequestSchema,
  GetDocumentRequestSchema,
  type GetDocumentResponse,
  GetRootDocumentsRequestSchema,
  type PositionResponse,
  QueryGroupsRequestSchema,
  TreeChildrenRequestSchema,
  type TreeChildrenResponse,
  TreeScopePositionRequestSchema,
} from "../../../../shared/data-grid/data-grid-requests.ts";
import type { TreeScopePosition } from "../../../../shared/data-grid/ui-tree-block.ts";
import { buildChannelConfig } from "../../interfaces/SubSystem/channel-config/build-channel-config.ts";
import type { GroupCounts } from "./queries/group-query.ts";

export const dataGridChannelConfig = buildChannelConfig((channels) =>
  channels
    .withEventChannel(DataGridEventType.CACHE_INVALIDATE, {
      priority: "high",
      description: "Signal cache invalidation to renderer",
      schema: CacheInvalidationSchema,
      rendererChannel: DataGridRendererChannel.INVALIDATE,
    })
    .withDirectResponseChannel(DataGridIpcChannel.QUERY, {
      description: "Query data for DataGrid display",
      requestSchema: DataGridQueryRequestSchema,
      responseSchema: DataGridQueryResponseSchema,
    })
    .withDirectResponseChannel(DataGridIpcChannel.QUERY_TREE_CHILDREN, {
      description: "Query direct children for incremental DataGrid tree expansion",
      requestSchema: TreeChildrenRequestSchema,
      responseSchema: z.custom<TreeChildrenResponse>(),
    })
    .withDirectResponseChannel(DataGridIpcChannel.QUERY_NAV, {
      description: "Deprecated eager data-preview nav projection",
    })
    .withDirectResponseChannel(DataGridIpcChannel.FIND_TREE_SCOPE_POSITION, {
      description: "Find ordinal position of a block inside a tree pagination scope",
      requestSchema: TreeScopePositionRequestSchema,
      responseSchema: z.custom<TreeScopePosition>(),
    })
    .withDirectResponseChannel(DataGridIpcChannel.GET_DATABASES, {
      description: "Get available databases for the current user",
    })
    .withDirectResponseChannel(DataGridIpcChannel.FTS_SEARCH, {
      description: "Full-text search using FTS5 indexes",
      requestSchema: FtsSearchRequestSchema,
      responseSchema: FtsSearchResponseSchema,
    })
    .withDirectResponseChannel(DataGridIpcChannel.QUERY_GROUPS, {
      description: "Query grouped data with GROUP BY and counts",
      requestSchema: QueryGroupsRequestSchema,
      responseSchema: z.custom<GroupCounts>(),
    })
    .withDirectResponseChannel(DataGridIpcChannel.COUNT_ENTRIES, {
      description: "Count the entries of each source as people do",
      requestSchema: CountEntriesRequestSchema,
      responseSchema: z.custom<readonly CountedSource[]>(),
    })
    .withDirectResponseChannel(DataGridIpcChannel.FIND_POSITION, {
      description: "Find ordinal position of a block in sorted/filtered result set",
      requestSchema: FindPositionRequestSchema,
      responseSchema: z.custom<PositionResponse>(),
    })
    .withDirectResponseChannel(DocumentIpcChannel.GET_DOCUMENT, {
      description: "Get a document with all its descendants (recursive CTE)",
      requestSchema: GetDocumentRequestSchema,
      responseSchema: z.custom<GetDocumentResponse>(),
    })
    .withDirectResponseChannel(DocumentIpcChannel.GET_ROOT_DOCUMENTS, {
      description: "Get list of root documents (blocks with no parent)",
      requestSchema: GetRootDocumentsRequestSchema,
    })
    .withDirectResponseChannel(DocumentIpcChannel.GET_BOUNDED_SLICE, {
      description: "Get a bounded slice (block + descendants up to next boundary)",
      requestSchema: GetBoundedSliceRequestSchema,
    })
    .withDirectResponseChannel(DocumentIpcChannel.FIND_POSITION, {
      description: "Find ordinal position of a block within a tree-ordered document",
      requestSchema: FindDocumentPositionRequestSchema,
      responseSchema: z.custom<PositionResponse>(),
    })
    .withDirectResponseChannel(DocumentIpcChannel.EXPORT, {
      description: "Export a document (copy to clipboard or save to file) in various formats",
      requestSchema: ExportDocumentRequestSchema,
      responseSchema: z.custom<ExportDocumentResponse>(),
    })
    .withDirectResponseChannel(BlockStackIpcChannel.GET_BLOCKS_BY_IDS, {
      description: "Get blocks by their source UIDs for Blockstack feature",
      requestSchema: GetBlocksByIdsRequestSchema,
      responseSchema: z.custom<GetBlocksByIdsResponse>(),
    }),
);
