/*
 * Runs the extraction on small documents built in memory and checks the text, the totals and the
 * release of resources. The cases cover lines put together from several items, fonts that need
 * outside data or don't tell their letters, drawings, and each limit at its edge. The last test
 * watches the worker of the library itself, so it holds for successes and failures alike.
 */
import { PDFWorker } from "pdfjs-dist/legacy/build/pdf.mjs";
import { expect, it, onTestFinished, vi } from "vitest";
import { extractPdfPagesFromBuffer } from "./extract-pdf-pages.ts";
import { PdfExtractionLimitError } from "./pdf-extraction-limit-error.ts";
import { SHIFT_JIS, textAt, tinyPdf } from "./testing/tiny-pdf.ts";

/**
 * The second page has an item of blanks only, so it must count as empty and add nothing to the
 * totals.
 */
const TWO_PAGES = tinyPdf([
  textAt(50, 700, "Hello") + textAt(80, 700, "world") + textAt(50, 680, "Bye  now"),
  textAt(50, 700, "  "),
]);

it("reads the lines of each page", async () => {
  const bytes = new Uint8Array(TWO_PAGES);
  const { pages, ...totals } = await extractPdfPagesFromBuffer(bytes, { retainTextItems: true });
  // The 19 characters are 11 of "Hello world", the line feed, and 7 of "Bye now", whose double
  // blank has become one.
  expect(totals).toEqual({
    pageCount: 2,
    textBearingPageCount: 1,
    emptyPageCount: 1,
    totalTextItemCount: 3,
    characterCount: 19,
    wordCount: 4,
    hasUnreadableText: false,
  });
  const [first, second] = pages;
  expect(first).toMatchObject({ pageNumber: 1, text: "Hello world\nBye now", hasText: true });
  expect(first?.lines).toMatchObject([
    { text: "Hello world", x: 50, y: 700, maxHeight: 10, textItemCount: 2, wordCount: 2 },
    { text: "Bye now", x: 50, y: 680, maxHeight: 10 },
  ]);
  expect(first?.textItems.filter(({ isWhitespace }) => !isWhitespace)).toHaveLength(3);
  expect(second).toMatchObject({ pageNumber: 2, text: "", hasText: false, textItemCount: 0, lines: [] });
  // The caller can go on using them.
  expect(bytes).toHaveLength(TWO_PAGES.length);
});

it("reads texts whose font and character map are not in the document", async () => {
  const pdf = tinyPdf([textAt(50, 700, "<82a082a282a4>")], { font: SHIFT_JIS });
  expect((await extractPdfPagesFromBuffer(pdf)).pages[0]?.text).toBe("あいう");
});

it("leaves out the text of a font that doesn't say its letters", async () => {
  // The line stays in `lines`, but its empty `readableText` keeps even the plain "a" out of the
  // text of the page.
  const pdf = tinyPdf([textAt(50, 700, "\\001\\002\\003\\004 a \\005")]);
  const { pages, hasUnreadableText } = await extractPdfPagesFromBuffer(pdf);
  expect(hasUnreadableText).toBe(true);
  expect(pages[0]).toMatchObject({ text: "", hasText: false, lines: [{ readableText: "" }] });
});

it("keeps the text of a drawing apart from the text before it", async () => {
  const pdf = tinyPdf([`${textAt(50, 700, "The end of a sentence.")}/Drawing Do`], {
    drawing: textAt(50, 60, "Page 1"),
  });
  expect((await extractPdfPagesFromBuffer(pdf)).pages[0]?.text).toBe("The end of a sentence.\nPage 1");
});

// The first row sets each limit to exactly what the document has, since a limit is the highest
// count allowed; one less has to fail.
it.each([
  ["what is within its limits", TWO_PAGES, { maxPages: 2, maxTextItems: 3, maxCharacters: 19 }, undefined],
  ["too many pages", TWO_PAGES, { maxPages: 1 }, "maxPages: 2 of at most 1"],
  ["too many items", TWO_PAGES, { maxTextItems: 2 }, "maxTextItems: 3 of at most 2"],
  ["too much text", TWO_PAGES, { maxCharacters: 18 }, "maxCharacters: 19 of at most 18"],
  ["no PDF", Buffer.from("Hello"), {}, "Invalid PDF structure"],
])("lets go of a document with %s", async (_, bytes, limits, failure) => {
  const destroy = vi.spyOn(PDFWorker.prototype, "destroy");
  onTestFinished(() => destroy.mockRestore());
  // Turns a rejection into a value, so that the release of the worker is checked after either
  // outcome.
  const error: unknown = await extractPdfPagesFromBuffer(bytes, { limits }).then(
    () => undefined,
    (reason) => reason,
  );
  if (failure) expect(error).toMatchObject({ message: expect.stringContaining(failure) });
  else expect(error).toBeUndefined();
  // Only messages that start with the name of a limit belong to the error class for limits; a
  // broken document keeps the error of the library.
  expect(error instanceof PdfExtractionLimitError).toBe(failure?.startsWith("max") ?? false);
  expect(destroy).toHaveBeenCalledOnce();
});
