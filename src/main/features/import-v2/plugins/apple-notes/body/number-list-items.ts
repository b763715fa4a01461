import { ParagraphStyleType } from "../../../parsing/domain-trees/apple-notes-paragraph.ts";
import type { NoteParagraph } from "./note-paragraph.ts";

/** Notes stores no numbers of items: they follow from the paragraphs above, on each level of its own. */
export function numberListItems(paragraphs: readonly NoteParagraph[]): NoteParagraph[] {
  const numbers: number[] = [];
  return paragraphs.map((paragraph) => {
    const { paragraphStyle, indent = 0, listNumber } = paragraph;
    const isInList = paragraphStyle >= ParagraphStyleType.DOTTED_LIST;
    const isNumbered = paragraphStyle === ParagraphStyleType.NUMBERED_LIST;
    // An item ends the lists below its own level, any other text ends all.
    numbers.length = Math.min(numbers.length, isInList ? indent + Number(isNumbered) : 0);
    if (!isNumbered) return paragraph;
    const before = numbers[indent];
    const number = before === undefined ? (listNumber ?? 1) : before + 1;
    numbers[indent] = number;
    return { ...paragraph, listNumber: number };
  });
}
