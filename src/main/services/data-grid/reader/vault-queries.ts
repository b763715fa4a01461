/*
 * Maps the name of each request to the function that answers it on the connection of the reader
 * thread. `readVault` looks a function up here by its name and runs it inside one transaction, so
 * that all its statements see the same state. The entries mostly adapt: they take a request apart
 * into the arguments that the query function expects, and put its answer into the form of a
 * response where one is needed. The types at the end are derived from the table, so that callers
 * get the request and the answer that belong to the name they pass.
 */
import type {
  FindDocumentPositionRequest,
  FindPositionRequest,
  GetBoundedSliceRequest,
  GetDocumentRequest,
  GetDocumentResponse,
  GetRootDocumentsRequest,
  GetRootDocumentsResponse,
  QueryGroupsRequest,
  TreeChildrenRequest,
  TreeScopePositionRequest,
} from "../../../../../shared/data-grid/data-grid-requests.ts";
import type {
  UiFilter,
  UiPagination,
  UiQueryResult,
  UiSort,
} from "../../../../../shared/data-grid/ui-records.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { countEntriesOfAll } from "../../../database/vault/count-entries.ts";
import { COLLECTION_QUERIES } from "../../collections/collection-queries.ts";
import { CONTEXT_PACKAGE_QUERIES } from "../../context-packages/context-package-queries.ts";
import { EXPORT_QUERIES } from "../../export/export-queries.ts";
import { MCP_BRIDGE_QUERIES } from "../../mcp-bridge/vault/queries/bridge-queries.ts";
import { PROJECT_QUERIES } from "../../projects/scope/find-saved-search-blocks.ts";
import { HYBRID_SEARCH_QUERIES } from "../../search/hybrid/hybrid-search-queries.ts";
import { TERMINAL_QUERIES } from "../../terminal/search/read-entry-from-find.ts";
import { VAULT_ACTION_QUERIES } from "../../vault-query/queries/vault-action-queries.ts";
import { executeActivitiesUiQuery } from "../queries/activities-query.ts";
import { executeBlocksUiQuery } from "../queries/block-list.ts";
import { findBlocksUiPosition } from "../queries/block-positions.ts";
import { findSourceUids, loadBlocksBySourceUids } from "../queries/blocks-by-source-uids.ts";
import { executeCollectionsUiQuery } from "../queries/collections-query.ts";
import { executeDatasourcesUiQuery } from "../queries/datasource-list.ts";
import { executeDatastoresUiQuery } from "../queries/datastore-list.ts";
import { findDocument, renderDocument, writeDocument } from "../queries/document-export.ts";
import {
  findBlockOffsetInDocument,
  getBoundedSlice,
  queryDocumentDescendants,
} from "../queries/document-queries.ts";
import { queryRootDocuments } from "../queries/document-roots.ts";
import { executeEventstoreOperationsUiQuery } from "../queries/eventstore-operations.ts";
import { executeGroupQuery } from "../queries/group-query.ts";
import { loadNameLookupContext } from "../queries/name-lookup-context.ts";
import { listResourceFolder, type ResourceFolderRequest } from "../queries/resources-folder.ts";
import { executeFTSSearch } from "../queries/search-blocks.ts";
import { executeBlocksTreeChildrenUiQuery } from "../queries/tree-children.ts";
import { findBlocksTreeScopePosition } from "../queries/tree-position.ts";
import { toQueryResponse } from "./to-query-response.ts";

// biome-ignore lint/suspicious/noExplicitAny: each query has a request of its own.
type VaultQuery = (db: QueryConnection, request: any) => unknown;

interface ListRequest {
  readonly filters: readonly UiFilter[];
  readonly sorts: readonly UiSort[];
  readonly pagination: UiPagination;
}

interface OperationsRequest extends ListRequest {
  /** Those of the user. */
  readonly vaultIds: readonly string[];
}

/**
 * `toListing` infers `Row` from the query it is given, so that the type of the rows reaches the
 * answer of the entry. A list query that needs a further argument doesn't fit this type and has to
 * be adapted by hand.
 */
type ListQuery<Row> = (
  db: QueryConnection,
  filters: readonly UiFilter[],
  sorts: readonly UiSort[],
  pagination: UiPagination,
) => UiQueryResult<Row>;

/** What the reader thread of a vault can be asked. Each query only reads, and sees the vault as of one moment. */
export const VAULT_QUERIES = {
  // The unused parameter is there for its type: `VaultQueryRequest` reads the second parameter, so
  // callers of `names` have to pass undefined.
  names: (db: QueryConnection, _request: undefined) => loadNameLookupContext(db),
  blocks: toListing(executeBlocksUiQuery),
  datastores: toListing(executeDatastoresUiQuery),
  datasources: toListing(executeDatasourcesUiQuery),
  collections: toListing(executeCollectionsUiQuery),
  activities: toListing(executeActivitiesUiQuery),
  // Its database is the event store.
  "eventstore-operations": (db: QueryConnection, { vaultIds, ...request }: OperationsRequest) => {
    // Does what `toListing` does for the others, but also hands on the ids of the vaults.
    const { filters, sorts, pagination } = request;
    const page = executeEventstoreOperationsUiQuery(db, filters, sorts, pagination, vaultIds);
    return toQueryResponse(page, pagination);
  },
  // The connection is left aside, since the request alone goes to the function.
  resourceFolder: (_db: QueryConnection, request: ResourceFolderRequest) => listResourceFolder(request),
  blockPosition: (db: QueryConnection, { blockId, filters, sorts }: FindPositionRequest) =>
    findBlocksUiPosition(db, blockId, filters, sorts),
  search: executeFTSSearch,
  sourceUids: findSourceUids,
  blocksBySourceUids: loadBlocksBySourceUids,
  // This query takes a single object, so the connection is put in beside the fields of the
  // request.
  groups: (db: QueryConnection, request: QueryGroupsRequest) => executeGroupQuery({ db, ...request }),
  // The name of the database in the request isn't used here: the connection decides which one is
  // counted.
  entryCounts: (db: QueryConnection, _request: { readonly database: string }) => countEntriesOfAll(db),
  // What remains of the request after the three lists of terms is the scope, so a field added to
  // the request ends up there too.
  treeChildren: (db: QueryConnection, { filters, sorts, pagination, ...scope }: TreeChildrenRequest) =>
    executeBlocksTreeChildrenUiQuery(db, filters, sorts, pagination, scope),
  treePosition: (db: QueryConnection, { filters, sorts, ...request }: TreeScopePositionRequest) =>
    findBlocksTreeScopePosition(db, filters, sorts, request),
  // The root is looked up in the page just read, not queried again. With the root id "42" the
  // block with the `_id` 42 is returned, or null if this page doesn't contain it.
  document: (db: QueryConnection, { rootId, ...options }: GetDocumentRequest): GetDocumentResponse => {
    const page = queryDocumentDescendants(db, rootId, options);
    // The ids of blocks are numbers while the request holds a text, and the strict comparison
    // below would never match the two.
    const id = Number.parseInt(rootId, 10);
    return { ...page, rootBlock: page.blocks.find(({ _id }) => _id === id) ?? null };
  },
  boundedSlice: (db: QueryConnection, { targetBlockId, ...options }: GetBoundedSliceRequest) =>
    getBoundedSlice(db, targetBlockId, options),
  rootDocuments: (db: QueryConnection, { limit }: GetRootDocumentsRequest): GetRootDocumentsResponse => ({
    roots: queryRootDocuments(db, limit),
  }),
  // The request goes in twice: its two ids as arguments, and as a whole for the options.
  documentPosition: (db: QueryConnection, request: FindDocumentPositionRequest) =>
    findBlockOffsetInDocument(db, request.rootId, request.blockId, request),
  documentStart: (db: QueryConnection, { rootId }: { readonly rootId: string }) => findDocument(db, rootId),
  documentText: renderDocument,
  documentFile: writeDocument,
  ...VAULT_ACTION_QUERIES,
  ...HYBRID_SEARCH_QUERIES,
  ...COLLECTION_QUERIES,
  ...CONTEXT_PACKAGE_QUERIES,
  ...EXPORT_QUERIES,
  ...MCP_BRIDGE_QUERIES,
  ...PROJECT_QUERIES,
  ...TERMINAL_QUERIES,
} satisfies Record<string, VaultQuery>;

export type VaultQueryName = keyof typeof VAULT_QUERIES;
/**
 * Takes the second parameter, so each query has to declare its request there, even one that
 * ignores it.
 */
export type VaultQueryRequest<Name extends VaultQueryName> = Parameters<(typeof VAULT_QUERIES)[Name]>[1];
/**
 * Not unwrapped from a promise: a query has to be done when it returns, because its transaction
 * ends then.
 */
export type VaultQueryAnswer<Name extends VaultQueryName> = ReturnType<(typeof VAULT_QUERIES)[Name]>;

/** Lists are encoded in the thread, so that it has to put them in the form in which the window gets them. */
function toListing<Row>(query: ListQuery<Row>) {
  // The pagination is used twice: it selects the rows, and its offset goes back with them, so that
  // an offset of 100 comes back as a `queryOffset` of 100.
  return (db: QueryConnection, { filters, sorts, pagination }: ListRequest) =>
    toQueryResponse(query(db, filters, sorts, pagination), pagination);
}
