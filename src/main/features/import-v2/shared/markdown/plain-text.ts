/*
 * Flattens a markdown node into plain text by recursion: a value or an alternative text is taken
 * as it is, and children are joined by the separator of their parent's type.
 */
import type { Node } from "mdast";

const SEPARATORS: Readonly<Record<string, string>> = {
  blockquote: "\n",
  list: "\n",
  listItem: "\n",
  obsidianCallout: "\n",
  table: "\n",
  tableRow: "\t",
};

/** The text that a reader sees of a node. */
export function plainText(node: Node): string {
  if ("value" in node) return String(node.value);
  if ("alt" in node) return String(node.alt ?? "");
  if (node.type === "break") return "\n";
  if (!("children" in node)) return "";
  return (node.children as Node[]).map(plainText).join(SEPARATORS[node.type] ?? "");
}
