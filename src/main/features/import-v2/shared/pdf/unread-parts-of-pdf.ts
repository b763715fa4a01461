import type { UnreadParts } from "../../../../../../shared/reading/unread-parts.ts";
import type { PdfPageExtraction } from "./extract-pdf-pages.ts";

/** Pages that are only pictures, and text whose letters nobody knows. Nothing where all of it was read. */
export function findUnreadPartsOfPdf({
  pageCount,
  emptyPageCount,
  hasUnreadableText,
}: PdfPageExtraction): UnreadParts | undefined {
  if (emptyPageCount === 0 && !hasUnreadableText) return undefined;
  return {
    ...(emptyPageCount > 0 && { pages: { withoutText: emptyPageCount, all: pageCount } }),
    ...(hasUnreadableText && { hasUnknownLetters: true }),
  };
}
