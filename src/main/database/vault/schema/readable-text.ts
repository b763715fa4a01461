import type Database from "better-sqlite3";

/**
 * Whether the content of a row of `block` is not what one reads: markup, as some notes and saved articles have it, or a
 * post in which X has escaped signs and shortened links. Its text stands beside it then. How a content looks spares most
 * of them a closer look. The text index is made with this condition: whoever changes it has to add a migration that sets
 * the index up anew.
 */
const hasWrittenText = (row: string): string => `CASE
  WHEN ${row}.content GLOB '{"text":*' THEN coalesce(${row}.annotations_text, '') <> ''
  WHEN ${row}.content GLOB '<*' AND json_valid(${row}.metadata) THEN coalesce(${row}.annotations_text, '') <> ''
    AND (${row}.metadata ->> '$.format' IS 'enml'
      OR ${row}.metadata ->> '$.processed_data.datasource' IS 'readwise-reader')
  WHEN ${row}.content GLOB '*&*' OR ${row}.content GLOB '*//t.co/*'
    THEN instr(${row}.metadata, '"blockType":"tweet"') AND coalesce(${row}.annotations_text, '') <> ''
  ELSE false END`;

/** For SQL: the text beside the content. Its marks stand where paragraphs, cells and pictures begin. */
export const writtenText = (row: string): string =>
  `trim(replace(${row}.annotations_text, char(0xFFFC), char(10)), char(10))`;

/** For SQL: what a person reads of a row of `block`. */
export const readableText = (row: string): string =>
  `CASE WHEN ${hasWrittenText(row)} THEN ${writtenText(row)} ELSE ${row}.content END`;

/** SQLite counts no further. */
const ANY_LENGTH = 2 ** 31 - 1;

/** The blocks with what a person reads of them as their content, or with the beginning of that. */
export function withReadableContent<Block extends { readonly _id: number; readonly content: string | null }>(
  vault: Database.Database,
  blocks: readonly Block[],
  mostCharacters = ANY_LENGTH,
): Block[] {
  const select = vault.prepare<unknown[], [number, string]>(`
    SELECT block._id, substr(${writtenText("block")}, 1, ?)
    FROM json_each(?) AS wanted JOIN block ON block._id = wanted.value WHERE ${hasWrittenText("block")}`);
  const ids = JSON.stringify(blocks.map(({ _id }) => _id));
  const texts = new Map(select.raw().all(mostCharacters, ids));
  return blocks.map((block) => ({ ...block, content: texts.get(block._id) ?? block.content }));
}
