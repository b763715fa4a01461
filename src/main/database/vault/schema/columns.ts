import type { ColumnDefinition, ColumnReference } from "../../tables/table-definition.ts";

export const ROW_ID: ColumnDefinition = { type: "INTEGER", primaryKey: true, autoIncrement: true };
export const TEXT_KEY: ColumnDefinition = { type: "TEXT", primaryKey: true };
export const TEXT: ColumnDefinition = { type: "TEXT" };
export const REQUIRED_TEXT: ColumnDefinition = { type: "TEXT", notNull: true };
export const UNIQUE_TEXT: ColumnDefinition = { type: "TEXT", notNull: true, unique: true };
export const INTEGER: ColumnDefinition = { type: "INTEGER" };
export const REQUIRED_INTEGER: ColumnDefinition = { type: "INTEGER", notNull: true };
export const REQUIRED_REAL: ColumnDefinition = { type: "REAL", notNull: true };
/** A flag that is off, or a counter at its start, unless the writer says otherwise. */
export const ZERO: ColumnDefinition = { type: "INTEGER", notNull: true, default: 0 };

export function textDefaultingTo(value: string): ColumnDefinition {
  return { type: "TEXT", notNull: true, default: value };
}

/**
 * The row goes together with the one that it names. A block also goes when an update no longer finds it, and returns
 * without such rows when its source goes back to an earlier state. What has to outlast that names the block's
 * `source_uid` instead, as the items of collections do, and is listed in `rename-blocks.ts`.
 */
export function ownedBy(table: string, column = "_id"): ColumnDefinition {
  return { ...REQUIRED_INTEGER, references: { table, column, onDelete: "CASCADE" } };
}

/** The row outlives the one that it names. */
export function outlives(table: string): ColumnDefinition {
  return { ...INTEGER, references: { table, column: "_id", onDelete: "SET NULL" } };
}

export function naming(table: string, actions: Partial<ColumnReference> = {}): ColumnDefinition {
  return { ...REQUIRED_INTEGER, references: { table, column: "_id", ...actions } };
}
