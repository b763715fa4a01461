import type { UiFilter, UiPagination, UiSort } from "../../../../../shared/data-grid/ui-records.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { executeDatasourcesUiQuery } from "../queries/datasource-list.ts";
import { executeDatastoresUiQuery } from "../queries/datastore-list.ts";
import { loadNameLookupContext } from "../queries/name-lookup-context.ts";

// biome-ignore lint/suspicious/noExplicitAny: each query has a request of its own.
type VaultQuery = (db: QueryConnection, request: any) => unknown;

interface ListRequest {
  readonly filters: readonly UiFilter[];
  readonly sorts: readonly UiSort[];
  readonly pagination: UiPagination;
}

/** What the reader thread of a vault can be asked. Each query only reads, and sees the vault as of one moment. */
export const VAULT_QUERIES = {
  names: (db: QueryConnection, _request: undefined) => loadNameLookupContext(db),
  datastores: (db: QueryConnection, { filters, sorts, pagination }: ListRequest) =>
    executeDatastoresUiQuery(db, filters, sorts, pagination),
  datasources: (db: QueryConnection, { filters, sorts, pagination }: ListRequest) =>
    executeDatasourcesUiQuery(db, filters, sorts, pagination),
} satisfies Record<string, VaultQuery>;

export type VaultQueryName = keyof typeof VAULT_QUERIES;
export type VaultQueryRequest<Name extends VaultQueryName> = Parameters<(typeof VAULT_QUERIES)[Name]>[1];
export type VaultQueryAnswer<Name extends VaultQueryName> = ReturnType<(typeof VAULT_QUERIES)[Name]>;
