import type { DocumentBlock } from "./project-documents.ts";

/** With this error a document is not written that somebody else has changed meanwhile. */
export const DOCUMENT_HAS_CHANGED = "The document has been changed elsewhere";

type Paragraph = Pick<DocumentBlock, "sourceUid" | "content" | "markdown">;

/** What stands in a paragraph. Those that were not written in the editor have no markdown. */
export const textOf = ({ markdown, content }: Omit<Paragraph, "sourceUid">): string => markdown || content;

/** The same for the same paragraphs in the same order. */
export function revisionOf(paragraphs: readonly Paragraph[]): string {
  let low = 0xdeadbeef;
  let high = 0x41c6ce57;
  const add = (text: string) => {
    for (let index = 0; index <= text.length; index += 1) {
      // Behind the last character, there is the end of the text.
      const code = index < text.length ? text.charCodeAt(index) : 0x10000;
      low = Math.imul(low ^ code, 2654435761);
      high = Math.imul(high ^ code, 1597334677);
    }
  };
  for (const paragraph of paragraphs) {
    add(paragraph.sourceUid);
    add(textOf(paragraph));
  }
  return `${paragraphs.length}-${(high >>> 0).toString(36)}-${(low >>> 0).toString(36)}`;
}
