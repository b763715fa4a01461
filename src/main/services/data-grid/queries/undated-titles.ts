import { type RawBuilder, sql } from "kysely";

/**
 * Sorts to put before one by time: blocks that have none come last, whatever its direction, in the order of their
 * titles. An index knows the times, so that no other texts are read.
 */
const UNDATED_TITLES: Readonly<Record<string, RawBuilder<string | null>>> = {
  titleWithoutEditedTime: titleWithout("mtime"),
  titleWithoutCreatedTime: titleWithout("ctime"),
};

export const isUndatedTitle = (field: string): boolean => Object.hasOwn(UNDATED_TITLES, field);

/** Null for a block that has the time. */
export const undatedTitleOf = (field: string): RawBuilder<string | null> => UNDATED_TITLES[field]!;

function titleWithout(column: string): RawBuilder<string | null> {
  return sql`(CASE WHEN ${sql.ref(`block.${column}`)} = 0 THEN block.content END COLLATE NOCASE)`;
}
