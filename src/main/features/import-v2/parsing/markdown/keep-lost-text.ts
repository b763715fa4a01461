import type { Html, Parents, Root } from "mdast";
import { visit } from "unist-util-visit";

const FLOW_PARENTS: ReadonlySet<string> = new Set<Parents["type"]>([
  "root",
  "blockquote",
  "listItem",
  "footnoteDefinition",
  "obsidianCallout",
]);

/**
 * Annotated text has no place for line breaks and HTML nodes. Breaks become line feeds. A piece of HTML among other
 * content, often a prompt wrapped in tags, becomes a paragraph of its source; of a text that is nothing but HTML,
 * readers take the source as a whole.
 */
export function keepLostText(tree: Root): void {
  const isOnlyHtml = tree.children.every(({ type }) => type === "html");
  visit(tree, (node, index, parent) => {
    if (!parent || index === undefined) return;
    if (node.type === "break") {
      parent.children[index] = { type: "text", value: "\n" };
    } else if (node.type === "html" && !isOnlyHtml && FLOW_PARENTS.has(parent.type)) {
      parent.children[index] = sourceParagraph(node);
    }
  });
}

function sourceParagraph({ value }: Html): Parents["children"][number] {
  return { type: "paragraph", children: [{ type: "text", value }] };
}
