import { type ListedBlock, readListedText } from "./read-listed-text.ts";
import { nameLinkedNotes } from "./text/link-notes.ts";
import { writeText } from "./write-text.ts";

/** The text of a block as a row of a list shows it. */
export const writeLine = (block: ListedBlock): string =>
  nameLinkedNotes(writeText(readListedText(block), { isLine: true }), block.metadata);
