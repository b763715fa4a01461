/*
 * Stores and loads records of one schema in one table, with the layout deciding table, key and
 * JSON columns. The constructor derives the columns once from the schema; save uses them to turn a
 * record into a row, and get uses them to turn the row back and validates the result. Subclasses
 * supply only the layout.
 */
import type { z } from "zod";
import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import { writeWithoutStalling } from "../../../../database/write-without-stalling.ts";
import { messageOf } from "../../../../libs/message-of.ts";
import { type StoredRow, toColumn } from "../../jobs/stored-record.ts";

interface TableLayout<Shape extends z.ZodRawShape> {
  readonly table: string;
  readonly key: keyof Shape & string;
  readonly schema: z.ZodObject<Shape>;
  /** Kept as JSON, in columns that say so. */
  readonly jsonFields: readonly (keyof Shape & string)[];
}

interface Column {
  readonly field: string;
  readonly name: string;
  readonly isJson: boolean;
}

/** Keeps records of one kind. Columns have the fields' names in snake case. */
export class RecordTable<Shape extends z.ZodRawShape> {
  /** Asked each time: a database that can't be used any more is replaced while the application runs. */
  readonly #connect: () => QueryConnection;
  readonly #layout: TableLayout<Shape>;
  readonly #key: string;
  readonly #columns: readonly Column[];

  constructor(connect: () => QueryConnection, layout: TableLayout<Shape>) {
    this.#connect = connect;
    this.#layout = layout;
    this.#key = toColumn(layout.key);
    // Every schema field needs its column in the table. With allowedOps among the JSON fields, its
    // column is allowed_ops_json.
    this.#columns = Object.keys(layout.schema.shape).map((field) => {
      const isJson = layout.jsonFields.includes(field);
      return { field, isJson, name: isJson ? `${toColumn(field)}_json` : toColumn(field) };
    });
  }

  /** Replaces what is stored under the same id. */
  async save(record: z.output<z.ZodObject<Shape>>): Promise<void> {
    const values = record as StoredRow;
    const row = Object.fromEntries(
      this.#columns.map(({ field, name, isJson }) => [
        name,
        isJson ? JSON.stringify(values[field]) : values[field],
      ]),
    );
    // Insert and update are one statement with the same row, so a record must be complete: a null
    // in it overwrites what was stored.
    await writeWithoutStalling(this.#connect, (connection) =>
      connection.run(
        connection.compose
          .insertInto(this.#layout.table)
          .values(row)
          .onConflict((conflict) => conflict.column(this.#key).doUpdateSet(row)),
      ),
    );
  }

  async get(id: string): Promise<z.output<z.ZodObject<Shape>> | null> {
    // Table and key names come from the layout in the code; the id is bound as a parameter.
    const sql = `SELECT * FROM ${this.#layout.table} WHERE ${this.#key} = ?`;
    const row = this.#connect().get<StoredRow>(sql, id);
    if (!row) return null;
    const fields = this.#columns.map(({ field, name, isJson }) => [
      field,
      isJson ? parseColumn(name, row[name]) : row[name],
    ]);
    // A stored row that no longer fits the schema throws here instead of reaching the caller.
    return this.#layout.schema.parse(Object.fromEntries(fields));
  }
}

/**
 * A column missing from the row becomes the text "undefined" and fails here with its name, while
 * NULL parses to null and is left for the schema to judge.
 */
function parseColumn(name: string, json: unknown): unknown {
  try {
    return JSON.parse(String(json));
  } catch (error) {
    throw new Error(`Column ${name} holds no valid JSON: ${messageOf(error)}`, { cause: error });
  }
}
