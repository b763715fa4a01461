/*
 * Turns list items into blocks, either from a flat item that carries its place in the list or from
 * a list that still holds its items. Both ways work out the number, marker and metadata first and
 * then meet in itemWithContent, which makes the item's block and hands the rest of its children to
 * blockifyRootChildren. That gets its state from walkInto, where the item is the container, so
 * what lies in an item is placed under it.
 */
import type { List, ListItem } from "mdast";
import { blockifyRootChildren } from "./blockify-root-children.ts";
import {
  type BlockifyMarkdownOptions,
  type BlockifyNode,
  createBlock,
  type MarkdownBlock,
  type WalkState,
  walkInto,
} from "./markdown-walk.ts";
import { resourcePathOf } from "./resource-path-of.ts";
import { type FlatListItem, isGapBetween } from "./transform-markdown-tree.ts";

/** An item that took the place of its list, and what lies in it. */
export function createFlatListItemBlocks(
  item: FlatListItem,
  state: WalkState,
  options: BlockifyMarkdownOptions,
  blockifyNode: BlockifyNode,
): MarkdownBlock[] {
  const { listOrdered: ordered = false, listStart: start = 1, listIndex = 0, checked } = item;
  // A list that starts at 3 gives its item with index 2 the number 5.
  const listOrder = ordered ? start + listIndex : null;
  const hasBox = typeof checked === "boolean";
  const metadata = {
    depth: item.listDepth ?? 0,
    ordered,
    listOrder,
    start,
    markerType: hasBox ? "checkbox" : ordered ? "number" : "bullet",
    ...(hasBox && { isChecked: checked }),
    ...(item.listSpreadBefore && { spreadBefore: true }),
  };
  // The marker has no box here; whether an item is checked stands in the metadata alone.
  return itemWithContent(item, { marker: markerOf(listOrder), metadata }, state, options, blockifyNode);
}

/** A list that still holds its items. */
export function createListBlocks(
  list: List,
  state: WalkState,
  options: BlockifyMarkdownOptions,
  blockifyNode: BlockifyNode,
): MarkdownBlock[] {
  const metadata = { ordered: list.ordered ?? false, start: list.start ?? 1 };
  const raw = state.source.rawOf(list, state.nesting);
  const block = createBlock("list", { content: "", raw, metadata }, state, options);
  // A list has no prefix of its own in the source, unlike its items, so the nesting that walkInto
  // raised is set back; otherwise rawOf could cut one container too many.
  const inList = { ...walkInto(block, state), nesting: state.nesting };
  return [
    block,
    ...list.children.flatMap((_, index) => createListItemBlocks(list, index, inList, options, blockifyNode)),
  ];
}

export function createListItemBlocks(
  { children: items, ordered, start }: List,
  index: number,
  state: WalkState,
  options: BlockifyMarkdownOptions,
  blockifyNode: BlockifyNode,
): MarkdownBlock[] {
  const item = items[index]!;
  const { checked = null } = item;
  const listOrder = ordered ? (start ?? 1) + index : null;
  // An item without a box has null here, while false gives an empty box.
  const box = checked === null ? "" : checked ? "[x] " : "[ ] ";
  const metadata = {
    depth: 0,
    ordered: ordered ?? false,
    listOrder,
    start: start ?? 1,
    checked,
    ...(isGapBetween(items[index - 1], item) && { spreadBefore: true }),
  };
  return itemWithContent(item, { marker: markerOf(listOrder) + box, metadata }, state, options, blockifyNode);
}

function markerOf(listOrder: number | null): string {
  return listOrder === null ? "- " : `${listOrder}. `;
}

/** The paragraph that an item begins with becomes its text; all else in it becomes blocks that lie under it. */
function itemWithContent(
  item: ListItem,
  { marker, metadata }: { marker: string; metadata: Readonly<Record<string, unknown>> },
  state: WalkState,
  options: BlockifyMarkdownOptions,
  blockifyNode: BlockifyNode,
): MarkdownBlock[] {
  const [first, ...below] = item.children;
  const paragraph = first?.type === "paragraph" ? first : undefined;
  const text = paragraph ? state.source.rawOf(paragraph, state.nesting) : "";
  const allMetadata = { ...metadata, ...resourcePathOf(text, options) };
  // The number is no part of the identity: an item that is added above would change it.
  const block = createBlock(
    "listItem",
    { content: marker + text, raw: text, metadata: allMetadata, node: paragraph },
    state,
    options,
  );
  // An item that begins with code, say, has only its marker as content, and the code becomes a
  // block below it.
  const others = paragraph ? below : item.children;
  return [block, ...blockifyRootChildren(others, walkInto(block, state), options, blockifyNode, paragraph)];
}
