/*
 * Gathers the rules for Markdown into one list: tables of block and mark rules, single rules for
 * links, class instances for media, HTML and list items, and rules from factories that are shared
 * between formats and get their Markdown spelling here.
 */
import { toMarkdownTarget } from "../escape-markdown.ts";
import type { TransformRule } from "../transform-rule.ts";
import { createEncryptedTextRule } from "./encrypted-text.ts";
import { createEntityReferenceRule } from "./entity-reference-rule.ts";
import { MARKDOWN_BLOCK_RULES } from "./markdown-blocks.ts";
import { MarkdownHtmlBlockRule } from "./markdown-html-block-rule.ts";
import { markdownLinkRule, markdownTransclusionRule } from "./markdown-links.ts";
import { MarkdownListItemRule } from "./markdown-list-item-rule.ts";
import { MARKDOWN_MARK_RULES } from "./markdown-marks.ts";
import { MarkdownMediaRule } from "./markdown-media-rule.ts";
import { createRoamComponentRule } from "./roam-component-rule.ts";

/**
 * This is only the box; the marker of a list comes from the rule for list items.
 */
const writeBox = (isDone: boolean): string => (isDone ? "[x]" : "[ ]");

export const MARKDOWN_RULES: readonly TransformRule[] = [
  ...MARKDOWN_BLOCK_RULES,
  ...MARKDOWN_MARK_RULES,
  markdownLinkRule,
  markdownTransclusionRule,
  new MarkdownMediaRule(),
  new MarkdownHtmlBlockRule(),
  new MarkdownListItemRule(),
  createEncryptedTextRule("markdown"),
  createRoamComponentRule("markdown", "Roam query stripped — cannot execute in Markdown", writeBox),
  createEntityReferenceRule("markdown", (text, target) => `[${text}](${toMarkdownTarget(target)})`),
];
