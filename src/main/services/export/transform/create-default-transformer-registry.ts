/*
 * Fills a registry with the rules of the requested formats and gives each of these a fallback that
 * keeps only the text.
 */
import { ExportTransformerRegistry } from "./export-transformer-registry.ts";
import { createStrippingFallback } from "./fallback-rules.ts";
import { ENEX_RULES } from "./rules/enex-rules.ts";
import { HTML_RULES } from "./rules/html-rules.ts";
import { MARKDOWN_RULES } from "./rules/markdown-rules.ts";
import { ROAM_RULES } from "./rules/roam-rules.ts";
import { createTextRules } from "./rules/text-rules.ts";
import type { TransformRule } from "./transform-rule.ts";

const RULES: Readonly<Record<string, readonly TransformRule[]>> = {
  markdown: MARKDOWN_RULES,
  html: HTML_RULES,
  enex: ENEX_RULES,
  "roam-json": ROAM_RULES,
  csv: createTextRules("csv"),
};

/** The built-in rules of the formats; any text without a rule of its own is kept as text. */
export function createDefaultTransformerRegistry(
  targetFormats: readonly string[],
): ExportTransformerRegistry {
  const registry = new ExportTransformerRegistry();
  for (const format of targetFormats) {
    // A format without an entry in the table registers no rules but still gets its fallback, so an
    // unknown name raises no error here.
    registry.registerAll(RULES[format] ?? []);
    registry.setFallback(format, createStrippingFallback(format));
  }
  return registry;
}
