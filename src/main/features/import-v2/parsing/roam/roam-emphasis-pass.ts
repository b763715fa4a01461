/*
 * Makes strong and roamItalic nodes from the ** and __ that still stand as text in a tree. Signs
 * are paired among the children of one parent, across links and other nodes between them, but not
 * from one parent to another. Since ** goes first, __ is then sought inside the new strong nodes
 * as well as around them.
 */
import type { Nodes, Parent, PhrasingContent, Root } from "mdast";
import { visit } from "unist-util-visit";
import type { MarkdownPass } from "../markdown/markdown-pass.ts";
import { isText, textsOf } from "./replace-in-texts.ts";
import { textNode } from "./roam-node.ts";

interface RoamItalicNode extends Parent {
  type: "roamItalic";
  children: PhrasingContent[];
}

declare module "mdast" {
  interface PhrasingContentMap {
    roamItalic: RoamItalicNode;
  }
  interface RootContentMap {
    roamItalic: RoamItalicNode;
  }
}

/** In Roam, two underscores don't mean bold text, and blanks may stand beside the signs: "**Note: **". */
export const roamEmphasisPass: MarkdownPass = (tree) => {
  wrapBetween(tree, "**", (children) => ({ type: "strong", children }));
  wrapBetween(tree, "__", (children) => ({ type: "roamItalic", children }));
};

function wrapBetween(tree: Root, sign: string, wrap: (children: PhrasingContent[]) => PhrasingContent): void {
  visit(tree, (node: Nodes) => {
    const parent = textsOf(node);
    if (!parent?.children.some((child) => isText(child) && child.value.includes(sign))) return;
    // Parts at odd places lie between two signs: "a **b** c" gives "a ", "b" and " c", and "b" is
    // wrapped. An even number of parts means that the last sign has no partner: "a**b" gives two,
    // so "**" and "b" go back as text.
    const parts = splitAt(parent.children, sign);
    // A sign without a second one means itself.
    const rest = parts.length % 2 === 0 ? [textNode(sign), ...parts.pop()!] : [];
    // The part behind a lone sign has an odd place too, so it must be taken off before this or it
    // would be wrapped.
    parent.children = parts.flatMap((part, index) => (index % 2 === 1 ? wrap(part) : part)).concat(rest);
  });
}

/** What stands before, between and behind the signs. */
function splitAt(nodes: readonly PhrasingContent[], sign: string): PhrasingContent[][] {
  const parts: PhrasingContent[][] = [[]];
  for (const node of nodes) {
    if (!isText(node)) {
      parts.at(-1)!.push(node);
      continue;
    }
    for (const [index, text] of node.value.split(sign).entries()) {
      if (index > 0) parts.push([]);
      if (text) parts.at(-1)!.push(textNode(text));
    }
  }
  return parts;
}
