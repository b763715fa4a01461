import { tellUnreadParts } from "../../../../../../shared/reading/unread-parts.ts";
import { blockifyPdfText } from "../../../../features/import-v2/plugins/pdf/blocks/blockify-pdf-text.ts";
import { createPdfContentBlock } from "../../../../features/import-v2/plugins/pdf/blocks/pdf-content-block.ts";
import { extractPdfPagesFromBuffer } from "../../../../features/import-v2/shared/pdf/extract-pdf-pages.ts";
import { findUnreadPartsOfPdf } from "../../../../features/import-v2/shared/pdf/unread-parts-of-pdf.ts";
import { hasErrorCode } from "../../../../libs/has-error-code.ts";
import { NoTextError } from "./no-text-error.ts";
import { joinTexts, readBlock } from "./read-block.ts";
import { refuseEndlessPdf } from "./refuse-endless-pdf.ts";

const NO_TIME = new Date(0);
const PLACE = { rootSourceUid: "", container: "", importFileIndex: 0, ctime: NO_TIME, mtime: NO_TIME };

export async function readPdf(bytes: Uint8Array, fileName: string): Promise<string> {
  refuseEndlessPdf(bytes);
  const extraction = await extractPdfPagesFromBuffer(bytes).catch((error) => {
    if (!hasErrorCode(error, "ERR_MODULE_NOT_FOUND")) throw error;
    throw new NoTextError(
      `PDF parsing is unavailable. Install the PDF text-layer extractor to enable extraction for ${fileName}`,
    );
  });
  const place = { ...PLACE, archiveName: fileName };
  const blocks = blockifyPdfText(extraction).map((block) => createPdfContentBlock(block, place));
  const text = joinTexts(blocks.map((block) => readBlock(block, "pdf")));
  if (!text) throw new NoTextError(`No text extracted from ${fileName}`);
  return [...tellUnreadParts(findUnreadPartsOfPdf(extraction) ?? {}), text].join("\n\n");
}
