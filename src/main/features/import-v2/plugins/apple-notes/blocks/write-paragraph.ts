import { ParagraphStyleType } from "../../../parsing/domain-trees/apple-notes-paragraph.ts";
import { fenceCode } from "../../../shared/markdown/fence-code.ts";
import type { CharacterRun, NoteParagraph } from "../body/note-paragraph.ts";

const MARKERS: ReadonlyMap<number, string> = new Map([
  [ParagraphStyleType.TITLE, "# "],
  [ParagraphStyleType.HEADING, "## "],
  [ParagraphStyleType.SUBHEADING, "### "],
  [ParagraphStyleType.DOTTED_LIST, "- "],
  [ParagraphStyleType.DASHED_LIST, "- "],
]);

/** A paragraph in markdown, for whoever copies it out of the vault. */
export function writeParagraph(paragraph: NoteParagraph): string {
  const { text, paragraphStyle, characterRuns, blockQuoteLevel } = paragraph;
  const written =
    paragraphStyle === ParagraphStyleType.MONOSPACED
      ? fenceCode(text, "")
      : markerOf(paragraph) + characterRuns.map((run) => writeRun(run)).join("");
  return blockQuoteLevel ? written.replace(/^/gm, "> ") : written;
}

function markerOf({ paragraphStyle, listNumber = 1, checklistDone }: NoteParagraph): string {
  if (paragraphStyle === ParagraphStyleType.CHECKBOX) return `- [${checklistDone ? "x" : " "}] `;
  if (paragraphStyle === ParagraphStyleType.NUMBERED_LIST) return `${listNumber}. `;
  return MARKERS.get(paragraphStyle) ?? "";
}

/** A stretch of text between the signs of its formatting. */
export function writeRun(run: CharacterRun, writeText: (text: string) => string = (text) => text): string {
  if (run.isAttachmentPlaceholder) {
    return writeText(run.hashtag || run.noteTitle || run.mention || run.attachmentName || "");
  }
  const signs = [run.isStrikethrough && "~~", run.isItalic && "*", run.isBold && "**"].filter(
    (sign) => sign !== false,
  );
  // Signs have to touch what they stand around.
  return run.text.replace(/\S(?:.*\S)?/s, (words) => {
    const marked = signs.reduce((inner, sign) => sign + inner + sign, writeText(words));
    return run.link ? `[${marked}](${toTarget(run.link)})` : marked;
  });
}

/** An address in which nothing ends the link or the cell around it. */
export const toTarget = (address: string): string =>
  address
    .replace(/[\s<>|\\]/g, encodeURIComponent)
    .replaceAll("(", "%28")
    .replaceAll(")", "%29");
