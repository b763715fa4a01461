import type Database from "better-sqlite3";
import { withItemNumber } from "../../../../../shared/documents/item-number.ts";
import { parseRecord } from "../../../../../shared/values.ts";

/** The properties of a note are found by their values, but read as they stand. */
const isReadOtherwise = (row: string): string => `${row}.searched_text IS NOT NULL
  AND NOT (${row}.content GLOB '---*' AND instr(${row}.metadata, '"blockType":"frontmatter"'))`;

/** For SQL: what a person reads of a row of `block`. */
export const readableText = (row: string): string =>
  `iif(${isReadOtherwise(row)}, ${row}.searched_text, ${row}.content)`;

/** SQLite counts no further. */
const ANY_LENGTH = 2 ** 31 - 1;
/** Spares a look into most metadata: those of a table have hundreds of kilobytes. */
const NUMBERED = /"(?:listMarker|label)":"|"paragraph_style":102\b/;

interface StoredBlock {
  readonly _id: number;
  readonly content: string | null;
  readonly metadata?: unknown;
}

/** Blocks whose content is what a person reads, with the numbers of clauses and items that stand beside it. */
export function withReadableContent<Block extends StoredBlock>(
  vault: Database.Database,
  blocks: readonly Block[],
  mostCharacters = ANY_LENGTH,
): Block[] {
  const select = vault.prepare<unknown[], [number, string]>(`
    SELECT block._id, substr(searched_text, 1, ?)
    FROM json_each(?) AS wanted JOIN block ON block._id = wanted.value WHERE ${isReadOtherwise("block")}`);
  const ids = JSON.stringify(blocks.map(({ _id }) => _id));
  const texts = new Map(select.raw().all(mostCharacters, ids));
  return blocks.map((block) => {
    const content = texts.get(block._id) ?? block.content;
    // SQLite also keeps bytes in a column for texts.
    return typeof content === "string" ? { ...block, content: numberText(content, block.metadata) } : block;
  });
}

/** The text as it is read, with the number of its clause or item. The metadata are JSON text or what was read from it. */
export function numberText(text: string, metadata: unknown): string {
  if (typeof metadata !== "string") return withItemNumber(text, metadata);
  return NUMBERED.test(metadata) ? withItemNumber(text, parseRecord(metadata)) : text;
}
