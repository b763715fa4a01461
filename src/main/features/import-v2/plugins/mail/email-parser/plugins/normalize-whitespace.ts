import type { SyncEmailParserPlugin } from "../email-parser-plugin.ts";
import { mapTexts } from "../tree/map-texts.ts";

export interface NormalizeWhitespaceOptions {
  readonly collapseWhitespace?: boolean;
  /** Of every single text, also where it stands beside another one on the same line. */
  readonly trimText?: boolean;
  readonly removeEmptyLines?: boolean;
  readonly preserveLineBreaks?: boolean;
}

/** Preformatted text keeps its lines, and what holds only a hard space keeps that. */
export function normalizeWhitespace({
  collapseWhitespace = true,
  trimText = true,
  removeEmptyLines = true,
  preserveLineBreaks = false,
}: NormalizeWhitespaceOptions = {}): SyncEmailParserPlugin {
  const collapsible = preserveLineBreaks ? /[^\S\n]+/g : /\s+/g;
  const normalize = (text: string): string => {
    let normalized = text;
    const isHardSpace = text.includes("\u00A0") && text.trim() === "";
    if (collapseWhitespace) normalized = normalized.replace(collapsible, isHardSpace ? "\u00A0" : " ");
    if (removeEmptyLines) normalized = normalized.replace(/\n\s*\n/g, "\n");
    return trimText ? normalized.trim() : normalized;
  };
  return {
    name: "normalizeWhitespace",
    priority: 60,
    transform: (tree) => mapTexts(tree, (text, isPreformatted) => (isPreformatted ? text : normalize(text))),
  };
}
