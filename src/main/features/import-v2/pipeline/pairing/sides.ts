/** The two states in which a pair has a block each. Their tables are alike, so that one statement does for both. */
export interface Side {
  readonly blocks: "previous_state" | "new_state";
  /** Those of them whose name the other state doesn't have, or has for something else. */
  readonly unmatched: "gone_block" | "new_block";
  /** What is known of the entries and folders among these. */
  readonly entries: "gone_entry" | "new_entry";
  /** Where a pair has the id of its block. */
  readonly paired: "old_id" | "new_id";
}

export const OLD: Side = {
  blocks: "previous_state",
  unmatched: "gone_block",
  entries: "gone_entry",
  paired: "old_id",
};
export const NEW: Side = {
  blocks: "new_state",
  unmatched: "new_block",
  entries: "new_entry",
  paired: "new_id",
};
export const SIDES = [
  [OLD, NEW],
  [NEW, OLD],
] as const;

export const isUnpaired = ({ paired }: Side): string => `id NOT IN (SELECT ${paired} FROM pair)`;

/**
 * Finds what is the same by all of these columns, one to one. Equal ones pair in their order. Of either side `select` gives
 * an `id`, the columns, and the order as `place` and `uid`.
 */
export const selectPairs = (select: (side: Side) => string, columns: readonly string[]): string => `
  SELECT old.id AS old_id, new.id AS new_id
  FROM (${numberEqual(select(OLD), columns)}) AS old
  JOIN (${numberEqual(select(NEW), columns)}) AS new USING (${columns.join(", ")}, nth)`;

const numberEqual = (select: string, columns: readonly string[]) => `
  SELECT *, row_number() OVER (PARTITION BY ${columns.join(", ")} ORDER BY place, uid) AS nth FROM (${select})`;
