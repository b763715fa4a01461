import { type ReadOnlyQuery, runReadOnlyQuery } from "../main/database/queries/read-only-query.ts";

/** Answers queries that would hold up the main thread for too long. */
export default function readOnlyQueryWorker(query: ReadOnlyQuery): unknown[] {
  return runReadOnlyQuery(query);
}
