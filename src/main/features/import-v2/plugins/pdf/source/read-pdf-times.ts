import { openPdf } from "../../../shared/pdf/open-pdf.ts";

export interface PdfTimes {
  readonly createdAt?: Date | undefined;
  readonly modifiedAt?: Date | undefined;
}

/**
 * When a document was written, as it says itself. The times of its file are those of a copy, and would change the whole
 * document each time somebody moves it to another computer.
 */
export async function readPdfTimes(bytes: Uint8Array, fileModifiedAt: Date | undefined): Promise<PdfTimes> {
  const { PDFDateString } = await import("pdfjs-dist/legacy/build/pdf.mjs");
  const task = await openPdf(bytes);
  try {
    const { info } = await (await task.promise).getMetadata();
    const { CreationDate, ModDate } = info as Readonly<Record<string, unknown>>;
    const read = (date: unknown) => {
      const time = typeof date === "string" ? PDFDateString.toDateObject(date) : null;
      // Some programs write zeros.
      return time && time.getTime() > 0 ? time : undefined;
    };
    const modifiedAt = read(ModDate);
    const createdAt = read(CreationDate) ?? modifiedAt ?? fileModifiedAt;
    return { createdAt, modifiedAt: modifiedAt ?? createdAt };
  } finally {
    await task.destroy();
  }
}
