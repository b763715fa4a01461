import type { PluginBlockOutput } from "../../framework/plugin-block-output.ts";
import { blockifyMarkdown } from "../../shared/markdown/blockify-markdown.ts";
import { blockifyTypedText } from "../../shared/markdown/blockify-typed-text.ts";
import type { BlockifyMarkdownOptions, MarkdownBlock } from "../../shared/markdown/markdown-walk.ts";
import { ChatShapes } from "../../shared/vocabulary/shapes.ts";

export interface TurnText {
  readonly text: string;
  readonly datasource: string;
  readonly role: "user" | "assistant";
  /** The block of the turn, under which all blocks of the text lie side by side. */
  readonly container: string;
  readonly firstSequence: number;
  /** From it the ids of the blocks are derived. */
  readonly noteId: string;
  readonly noteTitle: string;
  readonly notePath: string;
  readonly ctime: Date;
  readonly mtime: Date;
}

/** Cuts what somebody said in a conversation into blocks. Assistants write markdown, people what they mean. */
export async function blockifyTurnText(turn: TurnText): Promise<PluginBlockOutput[]> {
  const { text, datasource, role, container, noteId, noteTitle, notePath, ctime, mtime } = turn;
  if (text.trim() === "") return [];
  const options: BlockifyMarkdownOptions = {
    flavor: "gfm",
    includeFileRoot: false,
    includeDefinitions: true,
    stableIdContext: {
      noteId,
      noteTitle,
      noteCreated: ctime.toISOString(),
      noteModified: mtime.toISOString(),
      notePath,
    },
    defaultCtime: ctime,
    defaultMtime: mtime,
  };
  const blocks =
    role === "user"
      ? blockifyTypedText(text, options)
      : (await blockifyMarkdown(text, noteTitle, notePath, options)).blocks;
  return withoutQuoted(blocks).map((block, index) => ({
    ...block,
    container,
    is_boundary: false,
    sequence: turn.firstSequence + index,
    metadata: {
      ...block.metadata,
      shape: ChatShapes.turn.message[role]([block.metadata.blockType === "code" ? "code" : "text"]),
      processed_data: { blockType: `${role}_text`, datasource },
    },
  }));
}

/** The block of a quote holds its whole text. Side by side with what lies in the quote it would be read twice. */
function withoutQuoted(blocks: readonly MarkdownBlock[]): MarkdownBlock[] {
  const quotes = new Set<string | null>();
  return blocks.filter(({ source_uid, container, metadata }) => {
    const isQuoted = quotes.has(container);
    if (isQuoted || metadata.blockType === "blockquote") quotes.add(source_uid);
    return !isQuoted;
  });
}

/** A text as one segment of a note's path. */
export function sanitizePathSegment(text: string): string {
  return text.replace(/[^\p{L}\p{N}_-]+/gu, "_");
}
