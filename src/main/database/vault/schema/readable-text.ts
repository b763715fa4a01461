import type Database from "better-sqlite3";
import { withItemNumber } from "../../../../../shared/documents/item-number.ts";
import { parseRecord } from "../../../../../shared/values.ts";

/**
 * Whether the content of a row of `block` is not what one reads: markup, as some notes and saved articles have it, or a
 * post or message in which X has escaped signs and shortened links. Its text stands beside it then. How a content looks
 * spares most of them a closer look. The text index is made with this condition: whoever changes it has to add a
 * migration that sets the index up anew.
 */
const hasWrittenText = (row: string): string => `CASE
  WHEN ${row}.content GLOB '{"text":*' THEN coalesce(${row}.annotations_text, '') <> ''
  WHEN ${row}.content GLOB '<*' AND json_valid(${row}.metadata) THEN coalesce(${row}.annotations_text, '') <> ''
    AND (${row}.metadata ->> '$.format' IS 'enml'
      OR ${row}.metadata ->> '$.processed_data.datasource' IS 'readwise-reader')
  WHEN ${row}.content GLOB '*&*' OR ${row}.content GLOB '*//t.co/*'
    THEN instr(${row}.metadata, '"datasource":"x-twitter"') AND coalesce(${row}.annotations_text, '') <> ''
  ELSE false END`;

/** For SQL: the text beside the content. Its marks stand where paragraphs, cells and pictures begin. */
export const writtenText = (row: string): string =>
  `trim(replace(${row}.annotations_text, char(0xFFFC), char(10)), char(10))`;

/** For SQL: what a person reads of a row of `block`. */
export const readableText = (row: string): string =>
  `CASE WHEN ${hasWrittenText(row)} THEN ${writtenText(row)} ELSE ${row}.content END`;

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
    SELECT block._id, substr(${writtenText("block")}, 1, ?)
    FROM json_each(?) AS wanted JOIN block ON block._id = wanted.value WHERE ${hasWrittenText("block")}`);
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
