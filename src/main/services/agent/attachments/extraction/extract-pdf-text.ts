import { extractPdfPagesFromBuffer } from "../../../../features/import-v2/shared/pdf/extract-pdf-pages.ts";
import { hasErrorCode } from "../../../../libs/has-error-code.ts";
import { refuseEndlessPdf } from "./refuse-endless-pdf.ts";

export async function extractPdfText(bytes: Uint8Array, fileName: string): Promise<string> {
  refuseEndlessPdf(bytes);
  try {
    const { pages } = await extractPdfPagesFromBuffer(bytes);
    const texts = pages.filter(({ hasText }) => hasText).map(({ text }) => text);
    return texts.join("\n") || `[No text extracted from ${fileName}]`;
  } catch (error) {
    if (!hasErrorCode(error, "ERR_MODULE_NOT_FOUND")) throw error;
    return `[PDF parsing is unavailable. Install the PDF text-layer extractor to enable extraction for ${fileName}]`;
  }
}
