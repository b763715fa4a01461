/*
 * Replaces the remaining marked spans with the words, link and citation numbers that showSpan
 * finds in them, deletes spans that were cut off, and then strips loose marks from the text nodes.
 */
import type { PhrasingContent, Text } from "mdast";
import { findAndReplace } from "mdast-util-find-and-replace";
import { SKIP, visit } from "unist-util-visit";
import {
  CUT_SPAN,
  LOOSE_MARKS,
  OTHER_SPAN,
  readShownSpan,
} from "../../../../../../shared/reading/chatgpt-signs.ts";
import { toCitationMarker } from "./chatgpt-citation-marker-pass.ts";
import type { MarkdownPass } from "./markdown-pass.ts";

/** Leaves of all other markup what a reader is to see. */
export const chatgptOtherMarkupPass: MarkdownPass = (tree) => {
  findAndReplace(tree, [
    [OTHER_SPAN, (_match: string, body: string) => showSpan(body)],
    [CUT_SPAN, ""],
  ]);
  visit(tree, "text", (node, index, parent) => {
    node.value = node.value.replace(LOOSE_MARKS, "");
    if (node.value !== "" || !parent || index === undefined) return;
    parent.children.splice(index, 1);
    // The next sibling has moved to this index, so the visit must go on here or it would miss that
    // node.
    return [SKIP, index];
  });
};

function showSpan(body: string): PhrasingContent[] {
  const { words, url, citations } = readShownSpan(body);
  const text: Text = { type: "text", value: words || url || "" };
  const shown: PhrasingContent = url ? { type: "link", url, children: [text] } : text;
  const marker = toCitationMarker(citations, false);
  // An empty list removes the span altogether, as for a lone image.
  return [...(text.value ? [shown] : []), ...(marker ? [marker] : [])];
}
