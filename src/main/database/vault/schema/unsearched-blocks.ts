import { INSTRUCTION_CONDITION, TABLE_PART_CONDITION } from "./vault-indexes.ts";

/** For SQL: the ids of rows and cells. A table is found as a whole. */
export const selectTableParts = (table = "block"): string =>
  `SELECT part._id FROM ${table} AS part INDEXED BY idx_block_table_part WHERE ${TABLE_PART_CONDITION}`;

const selectToldTexts = (table: string): string =>
  `SELECT told._id FROM ${table} AS told INDEXED BY idx_block_instruction WHERE ${INSTRUCTION_CONDITION}`;

/** For SQL: the ids of what ChatGPT is told about somebody, and of its paragraphs. */
export const selectInstructions = (table = "block"): string => `${selectToldTexts(table)}
  UNION ALL SELECT paragraph._id FROM (${selectToldTexts(table)}) AS whole
    CROSS JOIN ${table} AS paragraph ON paragraph.container = whole._id`;

/** For SQL: whether searches find the block with this id. */
export const isSearched = (id: string, table = "block"): string =>
  [selectTableParts(table), selectInstructions(table)].map((ids) => `${id} NOT IN (${ids})`).join(" AND ");
