import type { Nodes, PhrasingContent, Root, Text } from "mdast";
import { visit } from "unist-util-visit";
import type { SyntaxFinder } from "./find-syntax.ts";
import { textNode } from "./roam-node.ts";

/** What they hold is a name, and signs in a name mean themselves. */
const NAME_TYPES: ReadonlySet<string> = new Set<Nodes["type"]>(["roamTag", "roamWikilink", "date"]);

/** Puts nodes in place of what is found in the texts of a tree. What stands around them stays. */
export function replaceInTexts(tree: Root, find: SyntaxFinder<PhrasingContent>): void {
  visit(tree, (node: Nodes) => {
    const parent = textsOf(node);
    if (!parent?.children.some(isText)) return;
    parent.children = parent.children.flatMap((child) => (isText(child) ? cutText(child, find) : child));
  });
}

/** The node, if signs in its texts have a meaning: "#" in an address begins no tag. */
export function textsOf(node: Nodes): { children: PhrasingContent[] } | undefined {
  if (!("children" in node) || NAME_TYPES.has(node.type)) return undefined;
  const [first] = node.children;
  if (node.type === "link" && first?.type === "text" && node.url.endsWith(first.value)) return undefined;
  return node as { children: PhrasingContent[] };
}

export const isText = (node: Nodes): node is Text => node.type === "text";

function cutText(text: Text, find: SyntaxFinder<PhrasingContent>): PhrasingContent | PhrasingContent[] {
  const found = find(text.value);
  if (found.length === 0) return text;
  const pieces: PhrasingContent[] = [];
  let position = 0;
  for (const { start, end, result } of found) {
    if (start > position) pieces.push(textNode(text.value.slice(position, start)));
    pieces.push(result);
    position = end;
  }
  if (position < text.value.length) pieces.push(textNode(text.value.slice(position)));
  return pieces;
}
