import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { loadNameLookupContext } from "../queries/name-lookup-context.ts";

// biome-ignore lint/suspicious/noExplicitAny: each query has a request of its own.
type VaultQuery = (db: QueryConnection, request: any) => unknown;

/** What the reader thread of a vault can be asked. Each query only reads, and sees the vault as of one moment. */
export const VAULT_QUERIES = {
  names: (db: QueryConnection, _request: undefined) => loadNameLookupContext(db),
} satisfies Record<string, VaultQuery>;

export type VaultQueryName = keyof typeof VAULT_QUERIES;
export type VaultQueryRequest<Name extends VaultQueryName> = Parameters<(typeof VAULT_QUERIES)[Name]>[1];
export type VaultQueryAnswer<Name extends VaultQueryName> = ReturnType<(typeof VAULT_QUERIES)[Name]>;
