import type Database from "better-sqlite3";
import { AgentRunEventType } from "../../../../shared/agent/agent-run-event-type.ts";
import { ExternalAgentEventType } from "../../../../shared/agent/external-agent-event-type.ts";
import { stripVaultPrefix, toVaultId } from "../../database/vault-names.ts";
import type { QueryEventsRequest, QueryEventsResponse } from "./event-records.ts";
import type { StoredEvent } from "./event-store-row.ts";
import { parseEventStoreRow } from "./parse-event-store-row.ts";

const DEFAULT_PAGE_EVENTS = 50;

const THREAD_FIELDS = [
  "json_extract(refs, '$.threadId')",
  "json_extract(data, '$.threadId')",
  "json_extract(data, '$.receipt.threadId')",
  "json_extract(data, '$.context.threadId')",
];
const EMPTY_FIELD = `json_extract(data, '$."kestrune.tool.empty"')`;

/** These tell in which vault an agent works, which most events don't. What an outside assistant can't begin only fails. */
const RUN_BEGINNINGS = [
  AgentRunEventType.EXECUTION_STARTED,
  ExternalAgentEventType.SESSION_STARTED,
  ExternalAgentEventType.TURN_FAILED,
];
// The plus keeps it to the index of the types: a vault has far more events than runs.
const OF_RUNS_IN_VAULT = `correlation IN (
  SELECT correlation FROM events
  WHERE type IN (${RUN_BEGINNINGS.map(() => "?").join(", ")}) AND +vault_id IN (?, ?))`;

export interface EventScope {
  /** Only what happened in the runs that agents had in this vault. */
  readonly runsOfVault?: string;
}

interface EventFilter {
  /** Empty when every event is wanted. */
  readonly where: string;
  readonly parameters: readonly unknown[];
}

/** Finds events by any combination of conditions, page by page, in the order in which they were stored. */
export class EventStoreQuery {
  readonly #connection: Database.Database;

  constructor(connection: Database.Database) {
    this.#connection = connection;
  }

  query(request: QueryEventsRequest, scope?: EventScope): QueryEventsResponse {
    const { limit = DEFAULT_PAGE_EVENTS, offset = 0 } = request;
    const { where, parameters } = compileFilter(request, scope);
    const count = this.#connection.prepare(`SELECT COUNT(*) FROM events ${where}`).pluck();
    const page = this.#connection.prepare<unknown[], StoredEvent>(
      `SELECT seq, id, timestamp, type, source, correlation, data, refs, summary FROM events ${where}
       ORDER BY seq LIMIT ? OFFSET ?`,
    );
    const totalCount = count.get(...parameters) as number;
    const events = page.all(...parameters, limit, offset).map(parseEventStoreRow);
    return { events, totalCount, hasMore: offset + events.length < totalCount };
  }
}

export function compileFilter(request: QueryEventsRequest, { runsOfVault }: EventScope = {}): EventFilter {
  const conditions: string[] = [];
  const parameters: unknown[] = [];
  const add = (condition: string, ...values: readonly unknown[]) => {
    conditions.push(condition);
    parameters.push(...values);
  };
  const { source, type, correlationId, threadId, timeRange, empty } = request;
  const addRef = (key: "executionId" | "runId" | "actionId" | "runMode" | "agentVersion") => {
    if (request[key] !== undefined) add(equals(`json_extract(refs, '$.${key}')`), request[key]);
  };

  if (source !== undefined) add("source = ?", source);
  if (typeof type === "string") add("type = ?", type);
  else if (type) add(type.length > 0 ? `type IN (${type.map(() => "?").join(", ")})` : "1 = 0", ...type);
  if (correlationId !== undefined) add("correlation = ?", correlationId);
  addRef("executionId");
  addRef("runId");
  if (threadId !== undefined) {
    add(`(${THREAD_FIELDS.map(equals).join(" OR ")})`, ...THREAD_FIELDS.map(() => threadId));
  }
  addRef("actionId");
  addRef("runMode");
  addRef("agentVersion");
  if (timeRange?.from !== undefined) add("timestamp >= ?", new Date(timeRange.from).getTime());
  if (timeRange?.to !== undefined) add("timestamp <= ?", new Date(timeRange.to).getTime());
  if (empty !== undefined) add(empty ? `${EMPTY_FIELD} = 1` : `COALESCE(${EMPTY_FIELD}, 0) = 0`);
  if (runsOfVault !== undefined) {
    add(OF_RUNS_IN_VAULT, ...RUN_BEGINNINGS, toVaultId(runsOfVault), stripVaultPrefix(runsOfVault));
  }
  return { where: conditions.length > 0 ? `WHERE ${conditions.join(" AND ")}` : "", parameters };
}

// The indexes hold only the events that have the field, and serve only who says the same.
function equals(field: string): string {
  return `(${field} = ? AND ${field} IS NOT NULL)`;
}
