/*
 * Joins each unbroken row of monospaced paragraphs into one and passes all others on in their
 * order. The merged paragraph takes its index and style from the first line, and its runs are
 * moved to fit the joined text.
 */
import { ParagraphStyleType } from "../../../parsing/domain-trees/apple-notes-paragraph.ts";
import { type CharacterRun, consistsOfAttachments, type NoteParagraph } from "./note-paragraph.ts";

/** Notes has a paragraph for every line of code. Together they are one text. */
export function mergeConsecutiveCodeBlocks(paragraphs: readonly NoteParagraph[]): NoteParagraph[] {
  const merged: NoteParagraph[] = [];
  let group: NoteParagraph[] = [];
  const closeGroup = () => {
    if (group.length > 0) merged.push(mergeGroup(group));
    group = [];
  };
  for (const paragraph of paragraphs) {
    if (paragraph.paragraphStyle === ParagraphStyleType.MONOSPACED) {
      group.push(paragraph);
      continue;
    }
    closeGroup();
    merged.push(paragraph);
  }
  // Without this, code at the very end of a note would be lost.
  closeGroup();
  return merged;
}

function mergeGroup(group: readonly NoteParagraph[]): NoteParagraph {
  const [first] = group as [NoteParagraph];
  if (group.length === 1) return first;
  const characterRuns: CharacterRun[] = [];
  let start = 0;
  for (const { text, characterRuns: runs } of group) {
    for (const run of runs) {
      characterRuns.push({ ...run, startOffset: run.startOffset + start, endOffset: run.endOffset + start });
    }
    // The extra 1 is the line break put in by the join. After "ab" the next line starts at 3, as
    // in "ab\nc".
    start += text.length + 1;
  }
  return {
    ...first,
    text: group.map(({ text }) => text).join("\n"),
    characterRuns,
    isAttachmentParagraph: consistsOfAttachments(characterRuns),
  };
}
