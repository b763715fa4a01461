/*
 * Turns #word and #[[several words]] in the texts of a tree into roamTag nodes. The bracketed form
 * is sought first, single words in a second run over the tree; both go through validator and
 * toTagNode. A tag that is refused stays in its text as written.
 */
import { ROAM_TAG } from "../../../../../../shared/markdown/roam-tag.ts";
import type { MarkdownPass } from "../markdown/markdown-pass.ts";
import { enclosureFinder, patternFinder } from "./find-syntax.ts";
import { replaceInTexts } from "./replace-in-texts.ts";
import { type RoamParent, roamData, textNode } from "./roam-node.ts";

const MULTI_WORD_TAG = { open: "#[[", close: "]]", end: /\]/g };
/**
 * The lookahead refuses a tag with [[ right behind it, but the match may then give back a letter:
 * "#a[[x]]" holds no tag, while "#abc[[x]]" gives "ab".
 */
const SINGLE_WORD_TAG = new RegExp(String.raw`${ROAM_TAG.source}(?!\[\[)`, "gu");

export interface RoamTagPassOptions {
  /** When false, no single word with "/" is a tag. */
  readonly hierarchical?: boolean;
  readonly validator?: (tag: string) => boolean;
}

export interface RoamTagNode extends RoamParent<"roamTag"> {
  tag: string;
  /** Written in brackets. */
  isMultiWord: boolean;
}

declare module "mdast" {
  interface PhrasingContentMap {
    roamTag: RoamTagNode;
  }
  interface RootContentMap {
    roamTag: RoamTagNode;
  }
}

export function roamTagPass({
  hierarchical = true,
  validator = () => true,
}: RoamTagPassOptions = {}): MarkdownPass {
  // The option hierarchical isn't asked here, so "#[[a/b]]" is a tag even when it is false.
  // Brackets around nothing but blanks make no tag.
  const findMultiWordTags = enclosureFinder(MULTI_WORD_TAG, (match, inner = "") => {
    const tag = inner.trim();
    return tag && validator(tag) ? toTagNode(tag, match, true) : undefined;
  });
  const findSingleWordTags = patternFinder(SINGLE_WORD_TAG, (match, tag = "") =>
    (hierarchical || !tag.includes("/")) && validator(tag) ? toTagNode(tag, match, false) : undefined,
  );
  return (tree) => {
    replaceInTexts(tree, findMultiWordTags);
    replaceInTexts(tree, findSingleWordTags);
  };
}

function toTagNode(tag: string, rawSyntax: string, isMultiWord: boolean): RoamTagNode {
  // Here hierarchical tells whether this tag has a "/", not how the option was set.
  const platform = {
    syntaxType: "tag",
    isMultiWord,
    rawSyntax,
    searchable: true,
    hierarchical: tag.includes("/"),
  };
  return {
    type: "roamTag",
    tag,
    isMultiWord,
    children: [textNode(tag)],
    data: roamData(platform, "span", {
      className: ["roam-tag", isMultiWord ? "multi-word" : "single-word"],
      "data-tag": tag,
    }),
  };
}
