import { vendorAnnotationType } from "../../../../features/import-v2/parsing/annotation-types.ts";
import type { WrittenLink } from "../link-target.ts";
import type { AnnotationAttributes, TransformRule } from "../transform-rule.ts";

type RuleLoss = Pick<TransformRule, "lossiness" | "lossinessScore" | "reversibility">;

export const NO_LOSS: RuleLoss = { lossiness: "LOSSLESS", lossinessScore: 0, reversibility: "PERFECT" };
/** The text is the same, but nobody can tell what it was. */
export const SMALL_LOSS: RuleLoss = { lossiness: "MINIMAL", lossinessScore: 0.05, reversibility: "HIGH" };
export const SOME_LOSS: RuleLoss = { lossiness: "MINIMAL", lossinessScore: 0.1, reversibility: "HIGH" };

export function ruleFor(type: string, targetFormat: string) {
  return { id: `${type}-to-${targetFormat}`, annotationType: vendorAnnotationType(type), targetFormat };
}

/** An attribute that is a text with something in it. */
export function textIn(attributes: AnnotationAttributes, ...names: readonly string[]): string | undefined {
  for (const name of names) {
    const value = attributes[name];
    if (typeof value === "string" && value !== "") return value;
  }
  return undefined;
}

export const linkIn = (attributes: AnnotationAttributes, shown: string): WrittenLink => ({
  link: textIn(attributes, "url") ?? "",
  written: textIn(attributes, "written"),
  shown,
});

/** "image", "video", "audio" or something else. Some sources give the kind of a file, others its media type. */
export function mediaKindIn(attributes: AnnotationAttributes): string {
  const [kind = ""] = (textIn(attributes, "type", "mediaType", "mime_type") ?? "image").split("/", 1);
  return kind;
}

export function numberIn(attributes: AnnotationAttributes, name: string): number | undefined {
  const value = attributes[name];
  return typeof value === "number" && Number.isFinite(value) ? value : undefined;
}

export function headingTagIn(attributes: AnnotationAttributes): string {
  return `h${Math.min(Math.max(numberIn(attributes, "level") ?? 1, 1), 6)}`;
}

/** The beginning of a cell that can be as wide as several. */
export function cellTagIn(attributes: AnnotationAttributes): string {
  const columns = numberIn(attributes, "colSpan") ?? 1;
  return columns > 1 ? `<td colspan="${columns}">` : "<td>";
}

/** Footnotes and comments are items without a number of their own, known by their labels: "1", "iv", "MW2". */
export function noteLabelIn(attributes: AnnotationAttributes): string | undefined {
  const label = textIn(attributes, "label");
  const isNote = numberIn(attributes, "listOrder") === 0 && label !== "0";
  return isNote && label && /^[\p{L}\p{N}]+$/u.test(label) ? label : undefined;
}

/** What an item is counted by, such as "3.", "2.2" or "(a)". */
export function itemNumberIn(attributes: AnnotationAttributes): string | undefined {
  if (attributes.markerType !== "number") return undefined;
  return textIn(attributes, "label") ?? `${numberIn(attributes, "listOrder") ?? 1}.`;
}

/** Puts something before the first line, and something else before each further one that isn't empty. */
export function indentLines(text: string, first: string, further: string): string {
  return first + text.replace(/\n(?=[^\n])/g, `\n${further}`);
}

export function quoteLines(text: string): string {
  return text.replace(/^.*$/gm, (line) => (line === "" ? ">" : `> ${line}`));
}

/** Roam's sign stands once before all that is quoted. Behind an empty line, nobody could tell that this goes on. */
export function quoteForRoam(text: string): string {
  const isMarked = /^(?:> |```|$)/.test(text);
  return isMarked ? text : text.replace(/(^|\n\n+)(?=[^\n])/g, "$1> ");
}
