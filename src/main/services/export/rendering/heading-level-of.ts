import type { DocumentRow } from "../working-database/rows.ts";

const FOLDER = /"type":"Collection","subtype":"bookmark-collection"/;
const LOWEST_LEVEL = 6;

/** Bookmarks share a document, in which the names of their folders would look like titles. 0 for all other rows. */
export const headingLevelOf = ({ depth, metadata }: Pick<DocumentRow, "depth" | "metadata">): number =>
  depth > 0 && metadata && FOLDER.test(metadata) ? Math.min(depth + 1, LOWEST_LEVEL) : 0;
