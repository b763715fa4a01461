import { extractPdfPagesFromBuffer } from "../../../../features/import-v2/shared/pdf/extract-pdf-pages.ts";
import { hasErrorCode } from "../../../../libs/has-error-code.ts";
import { NoTextError } from "./no-text-error.ts";
import { refuseEndlessPdf } from "./refuse-endless-pdf.ts";

export async function extractPdfText(bytes: Uint8Array, fileName: string): Promise<string> {
  refuseEndlessPdf(bytes);
  try {
    const { pages } = await extractPdfPagesFromBuffer(bytes);
    const texts = pages.filter(({ hasText }) => hasText).map(({ text }) => text);
    if (texts.length === 0) throw new NoTextError(`No text extracted from ${fileName}`);
    return texts.join("\n");
  } catch (error) {
    if (!hasErrorCode(error, "ERR_MODULE_NOT_FOUND")) throw error;
    throw new NoTextError(
      `PDF parsing is unavailable. Install the PDF text-layer extractor to enable extraction for ${fileName}`,
    );
  }
}
