import { basename } from "node:path";
import type { QueryConnection } from "../connection/query-connection.ts";

interface Place {
  readonly table: string;
  readonly column: string;
  /** Which of its rows tell of summaries and translations. */
  readonly condition: string;
}

/** A row that holds one. */
export interface TellingRow extends Place {
  readonly id: number;
}

const NAME = "outputText";
const isAugmentation = (name: string) => `${name} GLOB 'augment[._]*'`;

const TELLING_EVENTS = isAugmentation(
  "coalesce(data ->> '$.\"gen_ai.tool.name\"', data ->> '$.toolName', refs ->> '$.actionId')",
);

const PLACES: Readonly<Record<string, readonly Place[]>> = {
  "agent-receipts.db": ["inputs", "outputs"].map((column) => ({
    table: "action_invocations",
    column,
    condition: isAugmentation("action_id"),
  })),
  "eventstore.db": [
    { table: "events", column: "data", condition: TELLING_EVENTS },
    {
      table: "event_blobs",
      column: "payload",
      condition: `event_seq IN (SELECT seq FROM events WHERE ${TELLING_EVENTS})`,
    },
  ],
};

/**
 * Summaries and translations belong to their vault alone, but earlier versions have written them down in receipts and
 * events, too. Reads the whole database.
 */
export function findDerivedTexts(connection: QueryConnection): TellingRow[] {
  return (PLACES[basename(connection.raw.name)] ?? []).flatMap((place) => {
    const { table, column, condition } = place;
    const sql = `SELECT rowid AS id FROM ${table} WHERE instr(CAST(${column} AS TEXT), '${NAME}') > 0 AND ${condition}`;
    return connection.all<{ id: number }>(sql).map(({ id }) => ({ ...place, id }));
  });
}

/** The rows stay, without the text. */
export function forgetDerivedText(connection: QueryConnection, { table, column, id }: TellingRow): void {
  const select = `SELECT CAST(${column} AS TEXT) AS json FROM ${table} WHERE rowid = ?`;
  const json = connection.get<{ json: string | null }>(select, id)?.json;
  if (!json) return;
  const type = table === "event_blobs" ? "BLOB" : "TEXT";
  connection.run(`UPDATE ${table} SET ${column} = CAST(? AS ${type}) WHERE rowid = ?`, withoutText(json), id);
}

function withoutText(json: string): string {
  try {
    return JSON.stringify(JSON.parse(json, leaveOutText));
  } catch {
    return JSON.stringify({ redacted: true });
  }
}

function leaveOutText(name: string, value: unknown): unknown {
  if (name === NAME) return undefined;
  // What a model has read is JSON within a text.
  return typeof value === "string" && value.includes(NAME) ? "[REDACTED]" : value;
}
