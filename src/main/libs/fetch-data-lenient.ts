import { describeQuery, fetchDataStrict, type SqliteFetchQuery } from "./fetch-data-strict.ts";
import { messageOf } from "./message-of.ts";
import { SqliteFetchError } from "./sqlite-fetch-error.ts";

/** The rows of a read-only query, or nothing when it fails. Throws only when there is no database to ask. */
export function fetchDataLenient<Row = Record<string, unknown>>(
  query: SqliteFetchQuery,
  dbPath: string,
): Row[] | undefined {
  try {
    return fetchDataStrict<Row>(query, dbPath);
  } catch (error) {
    const isFetchError = error instanceof SqliteFetchError;
    if (isFetchError && error.phase === "open") throw error.cause;
    const reason = isFetchError && error.cause instanceof Error ? error.cause : error;
    console.error("Query failed:", describeQuery(query), dbPath, messageOf(reason));
    return undefined;
  }
}
