import { nameLinkedNotes } from "./link-notes.ts";
import { type ListedBlock, readListedText } from "./read-listed-text.ts";
import { writeText } from "./write-text.ts";

/** The text of a block as a row of a list shows it. */
export const writeLine = (block: ListedBlock): string =>
  nameLinkedNotes(writeText(readListedText(block), { isLine: true }), block.metadata);
