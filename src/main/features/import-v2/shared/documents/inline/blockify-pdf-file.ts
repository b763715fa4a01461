import { createHash } from "node:crypto";
import { basename } from "node:path";
import { blockifyPdfText } from "../../../plugins/pdf/blocks/blockify-pdf-text.ts";
import { createPdfContentBlock } from "../../../plugins/pdf/blocks/pdf-content-block.ts";
import { extractPdfPagesFromBuffer } from "../../pdf/extract-pdf-pages.ts";
import { findUnreadPartsOfPdf } from "../../pdf/unread-parts-of-pdf.ts";
import { warnOfUnreadableFont } from "../../pdf/warn-of-unreadable-font.ts";
import { type BlockifierInput, type BlockifierResult, withParser } from "./inline-blockifier.ts";

const UID_DIGITS = 16;

export async function blockifyPdfFile(input: BlockifierInput): Promise<BlockifierResult> {
  const { absolutePath, parentSourceUid: container, earlierUid, ctime, mtime, caps } = input;
  const extraction = await extractPdfPagesFromBuffer(await caps.readBytes(absolutePath));
  const logicalBlocks = blockifyPdfText(extraction);
  const { hasUnreadableText } = extraction;
  const hasText = logicalBlocks.length > 0;
  const told = hasUnreadableText && { warning: warnOfUnreadableFont(basename(absolutePath), hasText) };
  if (!hasText) return { blocks: [], resources: [], ...(told || { stats: { skippedNoTextLayer: 1 } }) };
  const rootSourceUid = inlinePdfRootSourceUid(container, earlierUid);
  const file = { archiveName: basename(absolutePath), importFileIndex: 0 };
  const place = { rootSourceUid, container, ...file, ctime, mtime };
  const count = (wanted: string) => logicalBlocks.filter(({ kind }) => kind === wanted).length;
  const { pageCount, textBearingPageCount, wordCount, characterCount } = extraction;
  return {
    blocks: logicalBlocks.map((block) => withParser(createPdfContentBlock(block, place), "pdf")),
    resources: [],
    ...told,
    unreadParts: findUnreadPartsOfPdf(extraction),
    documentStats: { pageCount, wordCount, characterCount, hasExtractedText: true },
    stats: {
      blockCount: logicalBlocks.length,
      logicalBlockCount: logicalBlocks.length,
      paragraphCount: count("paragraph"),
      headingCount: count("heading"),
      listItemCount: count("list_item"),
      pageCount,
      textBearingPageCount,
    },
  };
}

// A folder may hold both "fax.pdf" and "FAX.pdf". Earlier versions made no difference, and what they imported keeps its
// names: otherwise an update would replace it all.
function inlinePdfRootSourceUid(parentSourceUid: string, earlierUid = ""): string {
  const earlierRootUid = rootUidFor(parentSourceUid.trim().toLowerCase());
  return earlierUid.startsWith(`${earlierRootUid}#`) ? earlierRootUid : rootUidFor(parentSourceUid);
}

function rootUidFor(name: string): string {
  return `pdf:${createHash("sha256").update(name).digest("hex").slice(0, UID_DIGITS)}`;
}
