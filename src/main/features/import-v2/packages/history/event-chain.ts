import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import { PACKAGE_EVENT_TABLES } from "../../../../database/vault/schema/event-tables.ts";
import { isCommittedEvent } from "../is-committed-event.ts";

const SELECT_SEQUENCES = PACKAGE_EVENT_TABLES.map(
  ({ name }) =>
    `SELECT event_sequence FROM ${name}
     WHERE datastore_guid = $guid AND event_sequence > $after AND event_sequence <= $last`,
).join(" UNION ALL ");

export interface ChainSpan {
  readonly vaultDb: QueryConnection;
  readonly datastoreGuid: string;
  readonly datastoreDir: string;
  /** Not part of the span. */
  readonly after: number;
  readonly last: number;
}

/**
 * The numbers of the events that lead from a state to a later one, the latest first. A failed import uses its number up
 * without leaving an event.
 */
export async function listEventsBetween(span: ChainSpan): Promise<number[]> {
  const { vaultDb, datastoreGuid: guid, datastoreDir, after, last } = span;
  const rows = vaultDb.all<{ event_sequence: number }>(SELECT_SEQUENCES, { guid, after, last });
  const recorded = new Set(rows.map((row) => row.event_sequence));
  const events: number[] = [];
  for (let sequence = last; sequence > after; sequence -= 1) {
    if (recorded.has(sequence) || (await isCommittedEvent(datastoreDir, sequence))) events.push(sequence);
  }
  return events;
}
