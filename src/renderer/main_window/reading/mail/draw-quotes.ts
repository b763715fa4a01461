/*
 * Makes annotated content of plain text by counting the signs before each line. `open` adds a
 * marker and a block together, which keeps them in step.
 */
import { type AnnotatedContent, BLOCK_MARKER } from "../../content/content-tree.ts";

const MOST_LEVELS = 8;

/** Plain text whose quoted lines begin with ">", as quotes within each other. */
export function drawQuotes(text: string): AnnotatedContent {
  const blocks: object[] = [];
  let drawn = "";
  let level = 0;
  let isApart = true;
  const open = (type: string) => {
    blocks.push({ type, parents: new Array(level).fill("blockquote"), attributes: {} });
    drawn += BLOCK_MARKER;
  };
  for (const line of text.replaceAll(BLOCK_MARKER, "").split("\n")) {
    const [signs] = /^(?:> ?)*/.exec(line)!;
    const written = line.slice(signs.length);
    const lineLevel = Math.min(signs.replaceAll(" ", "").length, MOST_LEVELS);
    if (!written.trim()) {
      isApart = true;
      continue;
    }
    // A blank line or another level begins a paragraph. Otherwise the line joins the one above, so
    // "> a" and "> b" make one quoted paragraph.
    if (isApart || lineLevel !== level) {
      for (level = Math.min(level, lineLevel); level < lineLevel; level += 1) open("blockquote");
      open("paragraph");
    } else drawn += "\n";
    drawn += written;
    isApart = false;
  }
  return { text: drawn, blocks, marks: [] };
}
