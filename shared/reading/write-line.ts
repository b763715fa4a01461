import { nameLinkedNotes } from "./link-notes.ts";
import { readText } from "./read-text.ts";
import { writeText } from "./write-text.ts";

interface ListedBlock {
  readonly content: string;
  readonly offsetContent: {
    readonly text: string;
    readonly blocks?: readonly unknown[];
    readonly marks?: readonly unknown[];
  };
  readonly metadata: unknown;
}

/** The text of a block as a row of a list shows it. */
export function writeLine({ content, offsetContent, metadata }: ListedBlock): string {
  const read = readText({
    content,
    annotations_text: offsetContent.text,
    annotations_blocks: offsetContent.blocks,
    annotations_marks: offsetContent.marks,
    metadata,
  });
  return nameLinkedNotes(writeText(read, { isLine: true }), metadata);
}
