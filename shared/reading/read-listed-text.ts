import type { AnnotatedText } from "./annotated-text.ts";
import { readText } from "./read-text.ts";

export interface ListedBlock {
  readonly content: string;
  readonly offsetContent: {
    readonly text: string;
    readonly blocks?: readonly unknown[];
    readonly marks?: readonly unknown[];
  };
  readonly metadata: unknown;
}

/** What a block holds, in the form in which lists get their blocks. */
export const readListedText = ({ content, offsetContent, metadata }: ListedBlock): AnnotatedText =>
  readText({
    content,
    annotations_text: offsetContent.text,
    annotations_blocks: offsetContent.blocks,
    annotations_marks: offsetContent.marks,
    metadata,
  });
