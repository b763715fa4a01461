/*
 * Turns a stored row into the form that readers get: the timestamp becomes an ISO string in UTC,
 * and refs or data that yield no record become empty objects, so that readers needn't check for
 * null.
 */
import { parseRecord } from "../../../../shared/values.ts";
import type { QueryEventDto } from "./event-records.ts";
import type { StoredEvent } from "./event-store-row.ts";

type ReadColumns = "seq" | "type" | "source" | "correlation" | "timestamp" | "refs" | "data" | "summary";

/** A stored event as the window and the agent's actions see it. */
export function parseEventStoreRow(row: Pick<StoredEvent, ReadColumns>): QueryEventDto {
  // A timestamp outside the range of Date makes toISOString throw.
  const { seq, type, source, correlation, timestamp, refs, data, summary } = row;
  return {
    seq,
    type,
    source,
    correlationId: correlation,
    timestamp: new Date(timestamp).toISOString(),
    refs: parseRecord(refs) ?? {},
    data: parseRecord(data) ?? {},
    summary,
  };
}
