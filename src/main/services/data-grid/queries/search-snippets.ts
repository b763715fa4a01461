import Database from "better-sqlite3";
import { BLOCK_TOKENIZER } from "../../../database/vault/schema/block-full-text.ts";

export interface SnippetStyle {
  /** 0 for the content, 1 for the text of the properties. */
  readonly snippetColumn: number;
  readonly snippetTokens: number;
  readonly highlightStart: string;
  readonly highlightEnd: string;
}

interface FoundBlock {
  readonly _id: number;
  readonly content: string;
  readonly property_text: string;
}

/**
 * The piece of each block that shows best what the search found, by the block's id. The index of the vault would go
 * through all matches for each of them, so that the blocks of a page get a small index of their own.
 */
export function createSnippets(
  blocks: readonly FoundBlock[],
  expression: string,
  { snippetColumn, snippetTokens, highlightStart, highlightEnd }: SnippetStyle,
): Map<number, string> {
  const database = new Database(":memory:");
  try {
    database.exec(
      `CREATE VIRTUAL TABLE page USING fts5(content, property_text, tokenize='${BLOCK_TOKENIZER}')`,
    );
    const add = database.prepare("INSERT INTO page (rowid, content, property_text) VALUES (?, ?, ?)");
    database.transaction(() => {
      for (const { _id, content, property_text: propertyText } of blocks) add.run(_id, content, propertyText);
    })();
    const snippets = database
      .prepare<unknown[], { _id: number; snippet: string }>(
        "SELECT rowid AS _id, snippet(page, ?, ?, ?, '...', ?) AS snippet FROM page WHERE page MATCH ?",
      )
      .all(snippetColumn, highlightStart, highlightEnd, snippetTokens, expression);
    return new Map(snippets.map(({ _id, snippet }) => [_id, snippet]));
  } finally {
    database.close();
  }
}
