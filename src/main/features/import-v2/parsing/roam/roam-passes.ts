import { visit } from "unist-util-visit";
import type { MarkdownPass } from "../markdown/markdown-pass.ts";
import { unprotectRoamSyntax } from "./protect-roam-syntax.ts";
import { roamAliasPass } from "./roam-alias-pass.ts";
import { roamAttributePass } from "./roam-attribute-pass.ts";
import { roamBlockReferencePass } from "./roam-block-reference-pass.ts";
import { roamComponentPass } from "./roam-component-pass.ts";
import { roamEmbedPass } from "./roam-embed-pass.ts";
import { roamEmphasisPass } from "./roam-emphasis-pass.ts";
import { roamHighlightPass } from "./roam-highlight-pass.ts";
import { roamImagePass } from "./roam-image-pass.ts";
import { roamTagPass } from "./roam-tag-pass.ts";
import { roamWikilinkPass } from "./roam-wikilink-pass.ts";

/** Roam has no other signs for formulas than those that elsewhere give them a line of their own. */
const roamFormulaPass: MarkdownPass = (tree) =>
  visit(tree, "formula", (formula) => {
    formula.isInline = true;
  });

/** Whatever can hold others comes before them, and so does what would be taken apart by them. */
export const ROAM_PASSES: readonly MarkdownPass[] = [
  unprotectRoamSyntax,
  roamFormulaPass,
  roamAttributePass(),
  roamHighlightPass(),
  roamAliasPass(),
  roamImagePass(),
  roamEmbedPass(),
  roamComponentPass(),
  roamWikilinkPass(),
  roamTagPass(),
  roamBlockReferencePass(),
  roamEmphasisPass,
];
