/*
 * Maps lists and their items to block annotations. One node type, "list", serves two classes, so
 * their accepts functions divide it by the ordered flag, and a node must match just one of them.
 * Items are read apart from their list: the marker comes from the item's own fields.
 */
import { ANNOTATION_TYPES } from "../../annotation-types.ts";
import { blockAnnotation } from "../../define-annotation.ts";
import type { SyntaxNode } from "../../syntax-node.ts";

interface ListNode extends SyntaxNode {
  readonly ordered?: boolean | null;
  readonly spread?: boolean | null;
  readonly start?: unknown;
}

interface ListItemNode extends SyntaxNode {
  /** Set for tasks only. */
  readonly checked?: boolean | null;
  readonly ordered?: boolean;
  readonly depth?: number;
  readonly listOrder?: number;
  /** The item's number as its source shows it, such as "2.1". */
  readonly label?: string;
  /** Its name in the source, if it is a footnote. */
  readonly footnote?: string;
}

export class BulletList_Block extends blockAnnotation({
  type: ANNOTATION_TYPES.BULLET_LIST,
  // A missing or null ordered counts as a bullet list, so a bare { type: "list" } lands here.
  accepts: (node: ListNode) => node.type === "list" && !node.ordered,
  attributes: (node) => ({ isLoose: node.spread ?? false, level: 0 }),
}) {}

export class OrderedList_Block extends blockAnnotation({
  type: ANNOTATION_TYPES.ORDERED_LIST,
  accepts: (node: ListNode) => node.type === "list" && node.ordered === true,
  // Only a numeric start is used: 5 gives order 5, while the string "5" or no start gives 1.
  attributes: (node) => ({
    isLoose: node.spread ?? false,
    level: 0,
    order: typeof node.start === "number" ? node.start : 1,
  }),
}) {}

export class ListItem_Block extends blockAnnotation({
  type: ANNOTATION_TYPES.LIST_ITEM,
  accepts: (node: ListItemNode) => node.type === "listItem" || node.type === "list_item",
  attributes: ({ checked, ordered, depth = 0, listOrder = 0, label, footnote }) => {
    // false is a task that isn't done, whereas null and undefined mean no task at all. A task flag
    // beats ordered: checked false with ordered true gives a "checkbox" with isChecked false.
    const isTask = typeof checked === "boolean";
    return {
      depth,
      listOrder,
      markerType: isTask ? "checkbox" : ordered ? "number" : "bullet",
      isChecked: isTask ? checked : undefined,
      label,
      footnote,
    };
  },
}) {}
