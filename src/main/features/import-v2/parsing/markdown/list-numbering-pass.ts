import { isRecord } from "../../../../../../shared/values.ts";

interface NumberedListItem {
  ordered?: boolean;
  start?: number;
  listOrder?: number;
}

/** Tells each list item below the node its place in its list. Items keep what they know already. */
export function listNumberingPass(node: unknown): void {
  if (!isRecord(node) || !Array.isArray(node.children)) return;
  if (node.type === "list") numberItems(node, node.children);
  for (const child of node.children) listNumberingPass(child);
}

function numberItems(list: Readonly<Record<string, unknown>>, children: readonly unknown[]): void {
  const ordered = list.ordered === true;
  const start = typeof list.start === "number" ? list.start : 1;
  const items = children.filter(
    (child) => isRecord(child) && child.type === "listItem",
  ) as NumberedListItem[];
  for (const [index, item] of items.entries()) {
    item.ordered ??= ordered;
    item.start ??= start;
    item.listOrder ??= ordered ? start + index : 0;
  }
}
