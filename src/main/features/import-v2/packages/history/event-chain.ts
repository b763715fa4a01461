import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import { PACKAGE_EVENT_TABLES } from "../../../../database/vault/schema/event-tables.ts";
import { readDiffPredecessor } from "../diff-predecessor.ts";
import { isCommittedEvent } from "../is-committed-event.ts";
import { chainHole } from "./reconstruction-errors.ts";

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
 * without leaving an event, and where packages were lost, the changes of the next one lead past them.
 */
export async function listEventsBetween(span: ChainSpan): Promise<number[]> {
  const { vaultDb, datastoreGuid: guid, datastoreDir, after, last } = span;
  const rows = vaultDb.all<{ event_sequence: number }>(SELECT_SEQUENCES, { guid, after, last });
  const recorded = new Set(rows.map((row) => row.event_sequence));
  const events: number[] = [];
  for (let sequence = last, next = last; sequence > after; sequence = next) {
    next = sequence - 1;
    if (!recorded.has(sequence) && !(await isCommittedEvent(datastoreDir, sequence))) continue;
    events.push(sequence);
    next = (await readDiffPredecessor(datastoreDir, sequence)) ?? next;
    // The wanted state is one of the lost.
    if (next < after) throw chainHole(sequence, "event-not-found");
  }
  return events;
}
