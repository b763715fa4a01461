import { parseRecord } from "../../../../../../shared/values.ts";
import type { FootnoteDefinition } from "../../pipeline/stage-metadata.ts";

export interface MarkdownTreeRow {
  readonly _id: number;
  readonly source_uid: string;
  readonly content: string;
  /** The content in Markdown. */
  readonly transformed_content: string | null;
  /** 0 for the root. */
  readonly depth: number;
  readonly metadata?: string | null;
}

export interface RenderBlocksOptions {
  /** Writes the root's metadata in front of the text. */
  readonly includeMetadata?: boolean;
  /** By the root's id. */
  readonly footnoteDefinitions?: ReadonlyMap<number, readonly Pick<FootnoteDefinition, "id" | "content">[]>;
}

const HEADING = /^#{1,6} /;
const BULLET = /^[-*+] /;

/**
 * A tree of blocks as a heading with nested lists below it, for whoever has its rows at hand. Exports write their
 * documents by templates, and piece by piece.
 */
export function renderBlocksToMarkdown(
  rows: readonly MarkdownTreeRow[],
  { includeMetadata = false, footnoteDefinitions }: RenderBlocksOptions = {},
): string {
  const [root] = rows;
  if (!root) return "";
  const footnotes = footnoteDefinitions?.get(root._id) ?? [];
  return [
    ...(includeMetadata ? writeFrontMatter(root) : []),
    ...rows.map(renderBlockToMarkdown),
    ...(footnotes.length > 0 ? ["", ...footnotes.map(({ id, content }) => `[^${id}]: ${content}`)] : []),
  ].join("\n");
}

/** The root is a heading, and everything else an item. Further lines belong to the item as well. */
export function renderBlockToMarkdown({ transformed_content, content, depth }: MarkdownTreeRow): string {
  const text = transformed_content ?? content;
  if (depth === 0) return HEADING.test(text) ? text : `# ${text}`;
  const indentation = "  ".repeat(depth);
  const item = text.replace(BULLET, "").replace(/\n(?=[^\n])/g, `\n${indentation}  `);
  return `${indentation}- ${item}`;
}

function writeFrontMatter({ source_uid, metadata }: MarkdownTreeRow): string[] {
  const entries = { source_uid, exported_at: new Date().toISOString(), ...parseRecord(metadata) };
  // JSON is YAML as well, and puts every text into quotes.
  const lines = Object.entries(entries).map(([key, value]) => `${toKey(key)}: ${JSON.stringify(value)}`);
  return ["---", ...lines, "---", ""];
}

const toKey = (name: string): string => (/^[\w-]+$/.test(name) ? name : JSON.stringify(name));
