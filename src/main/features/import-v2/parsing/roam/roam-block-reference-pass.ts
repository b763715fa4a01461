/*
 * Turns block ids in double parentheses into roamBlockReference nodes, wherever replaceInTexts
 * finds them in the texts of a tree. The options may add the block's content and whether it
 * exists; both end up in the node's data.
 */
import type { MarkdownPass } from "../markdown/markdown-pass.ts";
import { patternFinder } from "./find-syntax.ts";
import { replaceInTexts } from "./replace-in-texts.ts";
import { type RoamLiteral, roamData } from "./roam-node.ts";

/**
 * The id must be nine characters long, so "((see below))" stays text. The global flag is needed
 * because patternFinder moves through a text by lastIndex.
 */
const BLOCK_REFERENCE = /\(\(([\w-]{9})\)\)/g;

export interface RoamBlockReferencePassOptions {
  readonly blockResolver?: (uid: string) => unknown;
  readonly blockExists?: (uid: string) => unknown;
  readonly transclude?: boolean;
}

export interface RoamBlockReferenceNode extends RoamLiteral<"roamBlockReference"> {
  blockUid: string;
}

declare module "mdast" {
  interface PhrasingContentMap {
    roamBlockReference: RoamBlockReferenceNode;
  }
  interface RootContentMap {
    roamBlockReference: RoamBlockReferenceNode;
  }
}

export function roamBlockReferencePass(options: RoamBlockReferencePassOptions = {}): MarkdownPass {
  const findReferences = patternFinder(BLOCK_REFERENCE, (match, uid = "") =>
    toReferenceNode(match, uid, options),
  );
  return (tree) => replaceInTexts(tree, findReferences);
}

function toReferenceNode(
  value: string,
  blockUid: string,
  { blockResolver, blockExists, transclude = false }: RoamBlockReferencePassOptions,
): RoamBlockReferenceNode {
  // Asked anew for each occurrence, even of the same id. Answers count only as a string here and
  // as a boolean below, so a promise is left out of the data; an empty string and false are kept.
  const referencedContent = blockResolver?.(blockUid);
  const exists = blockExists?.(blockUid);
  const platform = {
    syntaxType: "block-reference",
    blockUid,
    bidirectional: true,
    transclusion: transclude,
    ...(typeof referencedContent === "string" && { referencedContent }),
    ...(typeof exists === "boolean" && { exists }),
  };
  return {
    type: "roamBlockReference",
    value,
    blockUid,
    data: roamData(platform, "span", {
      className: ["roam-block-reference"],
      "data-block-uid": blockUid,
      "data-transclude": transclude,
    }),
  };
}
