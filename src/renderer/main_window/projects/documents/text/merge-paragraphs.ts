import { textOf } from "../../../../../../shared/projects/document-revision.ts";
import { createLine, markAs } from "./lines.ts";
import type { Paragraph } from "./paragraphs.ts";

export interface MergedParagraphs {
  readonly paragraphs: readonly Paragraph[];
  /** Whether a paragraph was changed in both places: then it is there twice. */
  readonly isContested: boolean;
}

/** Joins what was written here and elsewhere since both had the same text. Nothing that anybody wrote is lost. */
export function mergeParagraphs(
  base: readonly Paragraph[],
  here: readonly Paragraph[],
  elsewhere: readonly Paragraph[],
): MergedParagraphs {
  if (areSame(base, here)) return { paragraphs: elsewhere, isContested: false };
  const before = byUid(base);
  const others = byUid(elsewhere);
  let isContested = false;
  const merged = here.flatMap((own) => {
    const old = before.get(own.sourceUid);
    const other = others.get(own.sourceUid);
    const isUntouched = old !== undefined && hasSameText(own, old);
    if (!other) return isUntouched ? [] : [own];
    // Whoever has changed the mark decides about it, whatever was written meanwhile.
    const { isInstruction } = own.isInstruction === old?.isInstruction ? other : own;
    const marked = (paragraph: Paragraph) => markAs(paragraph, isInstruction);
    if (isUntouched || hasSameText(own, other)) return [marked(other)];
    if (old && hasSameText(other, old)) return [marked(own)];
    isContested = true;
    return [marked(own), { ...other, sourceUid: createLine("").key }];
  });
  const own = byUid(here);
  elsewhere.forEach((other, index) => {
    const old = before.get(other.sourceUid);
    if (own.has(other.sourceUid) || (old && hasSameText(other, old))) return;
    merged.splice(placeOf(index, elsewhere, merged), 0, other);
  });
  return { paragraphs: merged, isContested };
}

export const areSame = (some: readonly Paragraph[], others: readonly Paragraph[]): boolean =>
  some.length === others.length &&
  some.every((paragraph, index) => {
    const other = others[index]!;
    const isSame = paragraph.sourceUid === other.sourceUid && hasSameText(paragraph, other);
    return isSame && paragraph.isInstruction === other.isInstruction;
  });

const hasSameText = (one: Paragraph, other: Paragraph): boolean => textOf(one) === textOf(other);

/** Behind the paragraph before it, else before the next one that is still there, else at the end. */
function placeOf(index: number, elsewhere: readonly Paragraph[], merged: readonly Paragraph[]): number {
  const places = new Map(merged.map(({ sourceUid }, place) => [sourceUid, place]));
  const before = places.get(elsewhere[index - 1]?.sourceUid ?? "");
  if (before !== undefined) return before + 1;
  const after = elsewhere.slice(index + 1).find(({ sourceUid }) => places.has(sourceUid));
  return after ? places.get(after.sourceUid)! : merged.length;
}

const byUid = (paragraphs: readonly Paragraph[]): ReadonlyMap<string, Paragraph> =>
  new Map(paragraphs.map((paragraph) => [paragraph.sourceUid, paragraph]));
