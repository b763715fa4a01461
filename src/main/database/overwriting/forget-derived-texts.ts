import { basename } from "node:path";
import type { QueryConnection } from "../connection/query-connection.ts";

/** What earlier versions have written down of an action, though it belongs elsewhere or to nobody. */
interface Text {
  /** Of the member that holds it. */
  readonly name: string;
  readonly isOfAction: (column: string) => string;
}

interface Place {
  readonly table: string;
  readonly column: string;
  /** Which of its rows tell of such actions. */
  readonly condition: (text: Text) => string;
}

/** A row that holds one. */
export interface TellingRow extends Pick<Place, "table" | "column">, Pick<Text, "name"> {
  readonly id: number;
}

const TEXTS: readonly Text[] = [
  // Summaries and translations belong to their vault alone.
  { name: "outputText", isOfAction: (column) => `${column} GLOB 'augment[._]*'` },
  // People are told that nothing of it is saved.
  { name: "preview", isOfAction: (column) => `${column} = 'block.previewAiMetadata'` },
];

const tellsInEvent = ({ isOfAction }: Text) =>
  isOfAction("coalesce(data ->> '$.\"gen_ai.tool.name\"', data ->> '$.toolName', refs ->> '$.actionId')");

const PLACES: Readonly<Record<string, readonly Place[]>> = {
  "agent-receipts.db": ["inputs", "outputs"].map((column) => ({
    table: "action_invocations",
    column,
    condition: ({ isOfAction }) => isOfAction("action_id"),
  })),
  "eventstore.db": [
    { table: "events", column: "data", condition: tellsInEvent },
    {
      table: "event_blobs",
      column: "payload",
      condition: (text) => `event_seq IN (SELECT seq FROM events WHERE ${tellsInEvent(text)})`,
    },
  ],
};

/** Reads the whole database. */
export function findDerivedTexts(connection: QueryConnection): TellingRow[] {
  const places = PLACES[basename(connection.raw.name)] ?? [];
  return places.flatMap(({ table, column, condition }) =>
    TEXTS.flatMap((text) => {
      const { name } = text;
      const sql = `SELECT rowid AS id FROM ${table}
        WHERE instr(CAST(${column} AS TEXT), '"${name}') > 0 AND ${condition(text)}`;
      return connection.all<{ id: number }>(sql).map(({ id }) => ({ table, column, name, id }));
    }),
  );
}

/** The rows stay, without the text. */
export function forgetDerivedText(
  connection: QueryConnection,
  { table, column, name, id }: TellingRow,
): void {
  const select = `SELECT CAST(${column} AS TEXT) AS json FROM ${table} WHERE rowid = ?`;
  const json = connection.get<{ json: string | null }>(select, id)?.json;
  if (!json) return;
  const type = table === "event_blobs" ? "BLOB" : "TEXT";
  connection.run(
    `UPDATE ${table} SET ${column} = CAST(? AS ${type}) WHERE rowid = ?`,
    withoutText(json, name),
    id,
  );
}

function withoutText(json: string, forgotten: string): string {
  // What a model has read is JSON within a text.
  const quoted = new RegExp(`"${forgotten}\\\\*":`);
  const leaveOut = (name: string, value: unknown): unknown => {
    if (name === forgotten) return undefined;
    return typeof value === "string" && quoted.test(value) ? "[REDACTED]" : value;
  };
  try {
    return JSON.stringify(JSON.parse(json, leaveOut));
  } catch {
    return JSON.stringify({ redacted: true });
  }
}
