/*
 * Makes annotated text of a plain mail, line by line. Each block adds one marker to `drawn` and
 * one entry to `blocks`, so the two must grow together.
 */
import { type AnnotatedText, BLOCK_MARKER } from "../../../../../shared/reading/annotated-text.ts";
import type { PlainRecord } from "../../../../../shared/values.ts";

const MOST_LEVELS = 8;
const SIGNATURE = /^-- ?$/;

/** Plain text whose quoted lines begin with ">", as quotes within each other. A signature below it is closed. */
export function drawPlainMail(text: string): AnnotatedText {
  const blocks: PlainRecord[] = [];
  let drawn = "";
  let outer: readonly string[] = [];
  let level = 0;
  let isApart = true;
  const open = (type: string, attributes = {}) => {
    blocks.push({ type, parents: [...outer, ...new Array(level).fill("blockquote")], attributes });
    drawn += BLOCK_MARKER;
  };
  for (const line of text.replaceAll(BLOCK_MARKER, "").split("\n")) {
    const [signs] = /^(?:> ?)*/.exec(line)!;
    const written = line.slice(signs.length);
    // "> > " counts as 2, and whatever is deeper than 8 is drawn at 8.
    const lineLevel = Math.min(signs.replaceAll(" ", "").length, MOST_LEVELS);
    // A signature needs text above it and isn't begun twice. What follows stays in the callout.
    if (SIGNATURE.test(line) && drawn && outer.length === 0) {
      level = 0;
      open("callout", { title: "Signature", fold: "closed" });
      outer = ["callout"];
      isApart = true;
    } else if (!written.trim()) {
      isApart = true;
    } else {
      if (isApart || lineLevel !== level) {
        // From level 1 to 3 this opens two quotes. From 3 to 1 it opens none: the paragraph just
        // gets fewer parents.
        for (level = Math.min(level, lineLevel); level < lineLevel; level += 1) open("blockquote");
        open("paragraph");
      } else drawn += "\n";
      drawn += written;
      isApart = false;
    }
  }
  return { text: drawn, blocks, marks: [] };
}
