import {
  type DataGridQueryRequest,
  DataGridQueryRequestSchema,
  type DataGridQueryResponse,
  DataGridQueryResponseSchema,
  type FtsSearchRequest,
  FtsSearchRequestSchema,
  type FtsSearchResponse,
  FtsSearchResponseSchema,
} from "../../../../shared/data-grid/data-grid-requests.ts";
import type { ActionDefinition } from "../action-registry/action-definition.ts";

export interface DataGridHandlers {
  handleQuery(request: DataGridQueryRequest): Promise<DataGridQueryResponse>;
  handleFtsSearch(request: FtsSearchRequest): Promise<FtsSearchResponse>;
}

const DATA_GRID_DOMAIN = "datagrid";

export function buildDataGridActions(handlers: DataGridHandlers): ActionDefinition[] {
  const query: ActionDefinition<DataGridQueryRequest, DataGridQueryResponse> = {
    id: "datagrid.query",
    name: "Query Data",
    description: "Execute a paginated, filtered, and sorted query against a vault database entity",
    domain: DATA_GRID_DOMAIN,
    inputSchema: DataGridQueryRequestSchema,
    outputSchema: DataGridQueryResponseSchema,
    execute: (request) => handlers.handleQuery(request),
    vaultScoped: true,
    longRunning: false,
    surfaces: ["internal"],
    tags: ["data-query"],
  };
  const searchFts: ActionDefinition<FtsSearchRequest, FtsSearchResponse> = {
    id: "datagrid.searchFts",
    name: "Full-Text Search",
    description: "Search vault blocks using the FTS5 full-text index with ranked results and snippets",
    domain: DATA_GRID_DOMAIN,
    inputSchema: FtsSearchRequestSchema,
    outputSchema: FtsSearchResponseSchema,
    execute: (request) => handlers.handleFtsSearch(request),
    vaultScoped: true,
    longRunning: true,
    surfaces: ["internal"],
    tags: ["data-query", "search"],
  };
  return [query, searchFts];
}
