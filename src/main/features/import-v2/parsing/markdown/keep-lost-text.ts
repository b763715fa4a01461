import type { Html, Nodes, Parents, Root, Yaml } from "mdast";
import { visit } from "unist-util-visit";

const FLOW_PARENTS: ReadonlySet<string> = new Set<Parents["type"]>([
  "root",
  "blockquote",
  "listItem",
  "obsidianCallout",
]);

/**
 * Annotated text has no place for line breaks, HTML nodes and front matter. Breaks become line feeds. Front matter and
 * HTML among other content, often a prompt wrapped in tags, become paragraphs of their source; of a text that is nothing
 * else, readers take the source as a whole.
 */
export function keepLostText(tree: Root): void {
  const hasPlace = tree.children.some((node) => !isSource(node));
  visit(tree, (node, index, parent) => {
    if (!parent || index === undefined) return;
    if (node.type === "break") {
      parent.children[index] = { type: "text", value: "\n" };
    } else if (hasPlace && isSource(node) && FLOW_PARENTS.has(parent.type)) {
      parent.children[index] = { type: "paragraph", children: [{ type: "text", value: node.value }] };
    }
  });
}

function isSource(node: Nodes): node is Html | Yaml {
  return node.type === "html" || node.type === "yaml";
}
