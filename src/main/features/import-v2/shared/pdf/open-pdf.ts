import { createRequire } from "node:module";
import { dirname, join } from "node:path";
import type { PDFDocumentLoadingTask } from "pdfjs-dist";

/** Begins to read a document. Whoever does so also destroys the task, whatever becomes of it. */
export async function openPdf(bytes: Uint8Array): Promise<PDFDocumentLoadingTask> {
  const { getDocument, VerbosityLevel } = await import("pdfjs-dist/legacy/build/pdf.mjs");
  const library = dirname(createRequire(import.meta.url).resolve("pdfjs-dist/package.json"));
  return getDocument({
    // The reader keeps what it is given to itself, so it gets a copy.
    data: new Uint8Array(bytes),
    // Many Chinese, Japanese and Korean documents have no text without these.
    cMapUrl: `${join(library, "cmaps")}/`,
    standardFontDataUrl: `${join(library, "standard_fonts")}/`,
    verbosity: VerbosityLevel.ERRORS,
  });
}
