import { sql } from "kysely";

/** A sort that puts blocks without a date in the order of their titles, and leaves all others as they are. */
export const UNDATED_TITLE_FIELD = "undatedTitle";

/** An index knows the times, so that only the texts of undated blocks are read. */
export const undatedTitle = sql<string | null>`(
  CASE WHEN block.mtime <= 0 OR block.ctime <= 0 THEN block.content END COLLATE NOCASE)`;
