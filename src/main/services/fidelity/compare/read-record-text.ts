import type { BlockTreeNode } from "../vault/block-tree.ts";
import { blocksOf } from "./blocks-of.ts";
import { blockTypeOf } from "./read-metadata.ts";

/**
 * The text that an importer has made of a record, each part once. The block of the record itself is its title, unless it is
 * all there is, as of a post. The properties at the top of a note are no part of the text.
 */
export function readRecordText(record: BlockTreeNode): string {
  if (record.children.length === 0) return textOf(record);
  const texts: string[] = [];
  for (const node of blocksOf(record)) {
    if (node !== record && !isSpelledOutBelow(node) && blockTypeOf(node) !== "frontmatter") {
      texts.push(textOf(node));
    }
  }
  return texts.join("\n");
}

/** A callout is kept with its title as it was written, beside the text that is shown. Of a mail, the words count. */
function textOf(node: BlockTreeNode): string {
  const { rawContent } = node.metadata;
  const isWritten = typeof rawContent === "string" && blockTypeOf(node) !== "email-body";
  return isWritten ? rawContent : node.block.content;
}

/** A table holds the text of all its cells, and a message that of its first paragraph. */
function isSpelledOutBelow({ block: { content }, children }: BlockTreeNode): boolean {
  if (children.length === 0) return false;
  let end = 0;
  for (const child of children) {
    end = skipBlanks(content, end);
    if (end === content.length) break;
    const part = child.block.content.trim();
    // What an assistant thought stands between them.
    if (content.startsWith(part, end)) end += part.length;
  }
  return skipBlanks(content, end) === content.length;
}

function skipBlanks(text: string, start: number): number {
  let end = start;
  while (end < text.length && /\s/.test(text[end]!)) end += 1;
  return end;
}
