/*
 * Converts the text of a block with regular expressions and reports which rule was used and how
 * much was lost. The target format picks the conversion; formats without one get the text
 * unchanged, marked as lossless. Nothing here reads other blocks or keeps state, so a block gives
 * the same result in any order.
 */
import type { SourceBlockRow, TransformationRow } from "../../working-database/rows.ts";

/** What became of a block's text. */
export type WrittenText = Pick<
  TransformationRow,
  | "rule_id"
  | "rule_type"
  | "transformed_content"
  | "lossiness_level"
  | "lossiness_score"
  | "reversibility_level"
> & { readonly recovery_hint: string | null };

type Loss = Pick<WrittenText, "lossiness_level" | "lossiness_score" | "reversibility_level">;

const NO_LOSS: Loss = { lossiness_level: "LOSSLESS", lossiness_score: 0, reversibility_level: "PERFECT" };
const SOME_LOSS: Loss = { lossiness_level: "MINIMAL", lossiness_score: 0.1, reversibility_level: "HIGH" };
const LITTLE_LOSS: Loss = { ...SOME_LOSS, lossiness_score: 0.05 };
const MUCH_LOSS: Loss = { lossiness_level: "MODERATE", lossiness_score: 0.4, reversibility_level: "PARTIAL" };

/**
 * Turns {{embed: ((abc))}} into a quoted link, > [[abc]].
 */
const EMBED = /\{\{embed:\s*\(\(([^)]+)\)\)\}\}/g;
const WIKILINK = /\[\[([^\]|]+)(?:\|([^\]]+))?\]\]/g;
const LINK = /\[([^\]]+)\]\(([^)]+)\)/g;

/** Writes a block by a few simple rules, for an export that has no others. */
export function convertWithoutRules(row: SourceBlockRow, targetFormat: string): WrittenText {
  switch (targetFormat) {
    case "markdown":
      return transformToMarkdown(row);
    case "html":
      return describe("html-convert", transformToHtml(row.content), SOME_LOSS);
    case "csv":
      return describe("csv-flatten", transformToCsv(row.content), MUCH_LOSS);
    default:
      return describe("passthrough", row.content, NO_LOSS);
  }
}

function describe(ruleId: string, text: string, loss: Loss): WrittenText {
  return {
    ...loss,
    rule_id: ruleId,
    rule_type: "block",
    transformed_content: text,
    recovery_hint: loss.lossiness_score > 0 ? "Re-import from original source" : null,
  };
}

function transformToMarkdown({ content, annotations_marks }: SourceBlockRow): WrittenText {
  // Either pair of brackets is enough, even if no embed is found: "((abc))" keeps its text but is
  // reported with a score of 0.1.
  const isFromRoam = content.includes("{{") || content.includes("((");
  const text = isFromRoam ? content.replace(EMBED, "> [[$1]]") : content;
  // Marks decide before the Roam check, so a block with both gets the score 0.05, although its
  // embeds are replaced, too.
  if (hasEntries(annotations_marks)) return describe("md-with-marks", text, LITTLE_LOSS);
  return isFromRoam
    ? describe("md-roam-convert", text, SOME_LOSS)
    : describe("md-passthrough", text, NO_LOSS);
}

/**
 * Null, an empty string, broken JSON and anything but a list count as no marks, so one bad row
 * doesn't stop the export.
 */
function hasEntries(json: string | null): boolean {
  try {
    const list: unknown = JSON.parse(json || "[]");
    return Array.isArray(list) && list.length > 0;
  } catch {
    return false;
  }
}

/**
 * Bold has to go before italics: the second pattern would find *a* inside **a** and leave a star
 * on both sides. [[Sea|the sea]] links to #Sea and shows "the sea".
 */
function transformToHtml(content: string): string {
  return content
    .replace(/\*\*([^*]+)\*\*/g, "<strong>$1</strong>")
    .replace(/\*([^*]+)\*/g, "<em>$1</em>")
    .replace(WIKILINK, (_link, target, alias) => `<a href="#${target}">${alias ?? target}</a>`)
    .replace(LINK, '<a href="$2">$1</a>');
}

/**
 * Keeps what a reader sees: [Sea](a.md) and [[a|Sea]] both become Sea, while block references
 * vanish. Quotes are doubled last, as CSV wants them within a quoted field.
 */
function transformToCsv(content: string): string {
  return content
    .replace(LINK, "$1")
    .replace(WIKILINK, (_link, target, alias) => alias ?? target)
    .replace(/\(\([^)]+\)\)/g, "")
    .replace(/[*_~`]/g, "")
    .replaceAll('"', '""');
}
