import type { SqlParameter, WhereClausePart } from "../generated-sql/where-clause-part.ts";

/** A statement that nobody of the application wrote, and how much of a vault it may see. */
export interface ScopedQuery {
  readonly databasePath: string;
  readonly sql: string;
  /** Counts what the statement would find without its limit. */
  readonly countSql: string;
  readonly parameters: readonly SqlParameter[];
  /** The only blocks that are there for it are those for which all of these hold. */
  readonly scope: readonly WhereClausePart[];
  /** Neither these datastores nor what is in them is there for it. */
  readonly hiddenDatastoreIds: readonly number[];
}

export type ResultRow = Readonly<Record<string, string | number | null>>;

export interface FoundRows {
  readonly rows: readonly ResultRow[];
  /** The blocks that the rows name by `_id`, as far as they are there for the statement: it can return any number. */
  readonly blockIds: readonly number[];
}

/** The rows come first: counting can take too long. */
export type ScopedQueryMessage =
  FoundRows | { readonly totalCount: number | undefined } | { readonly error: string };
