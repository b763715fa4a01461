import type { Element, ElementContent, Root, RootContent } from "hast";
import { addWarning, type SyncEmailParserPlugin } from "../email-parser-plugin.ts";
import { copyTree } from "../tree/copy-tree.ts";
import { readInlineStyle } from "./inline-style.ts";

export interface RemovePreviewTextOptions {
  readonly removeHiddenElements?: boolean;
  readonly removeMsoHide?: boolean;
  readonly removeZeroFontSize?: boolean;
  readonly removeZeroOpacity?: boolean;
  readonly removeOverflowHidden?: boolean;
}

const ZERO = /^0+(?:\.0*)?(?:[a-z]+|%)?$/;
/** Sizes that hold whatever the size around them is. */
const ABSOLUTE_SIZE =
  /^(?:\d+(?:\.\d+)?|\.\d+)(?:px|pt|pc|cm|mm|in|rem|vw)$|^(?:x+-)?(?:small|large)$|^medium$/;

/** Takes out what is written only for the preview in a list of mails, and is hidden in the mail itself. */
export function removePreviewText(options: RemovePreviewTextOptions = {}): SyncEmailParserPlugin {
  const settings = {
    removeHiddenElements: true,
    removeMsoHide: true,
    removeZeroFontSize: true,
    removeZeroOpacity: true,
    removeOverflowHidden: true,
    ...options,
  };

  const isHidden = (element: Element, legible: ReadonlySet<Element>): boolean => {
    const style = readInlineStyle(element);
    const isZero = (name: string) => ZERO.test(style.get(name) ?? "");
    return (
      (settings.removeHiddenElements &&
        (style.get("display") === "none" || style.get("visibility") === "hidden")) ||
      (settings.removeMsoHide && style.get("mso-hide") === "all" && !holdsLink(element)) ||
      (settings.removeZeroFontSize && isIllegible(style.get("font-size")) && !legible.has(element)) ||
      (settings.removeZeroOpacity && isZero("opacity")) ||
      (settings.removeOverflowHidden &&
        style.get("overflow") === "hidden" &&
        (isZero("max-height") || isZero("height")))
    );
  };

  return {
    name: "removePreviewText",
    priority: 95,
    transform(tree, context) {
      const copy = copyTree(tree);
      const legible = settings.removeZeroFontSize ? findLegible(copy) : new Set<Element>();
      const removed = removeHidden(copy, (element) => isHidden(element, legible));
      const before = context.metadata.previewTextRemoval?.elementsRemoved ?? 0;
      context.metadata.previewTextRemoval = { elementsRemoved: before + removed };
      if (removed > 0 && context.warnings) {
        addWarning(context, `Removed ${removed} hidden preview text elements`);
      }
      return copy;
    },
  };
}

/** Outlook draws buttons by itself, and those of all other programs are hidden from it. */
function holdsLink(element: Element): boolean {
  return (
    element.tagName === "a" || element.children.some((child) => child.type === "element" && holdsLink(child))
  );
}

function isIllegible(fontSize: string | undefined): boolean {
  return fontSize !== undefined && (ZERO.test(fontSize) || fontSize === "1px");
}

/**
 * The elements in which something sets a font size to be read. Many newsletters give their columns the size 0, against
 * gaps, and each text in them its own.
 */
function findLegible(tree: Root): Set<Element> {
  const legible = new Set<Element>();
  const check = (node: RootContent): boolean => {
    if (node.type !== "element") return false;
    const fontSize = readInlineStyle(node).get("font-size");
    const isSet = fontSize !== undefined && !isIllegible(fontSize) && ABSOLUTE_SIZE.test(fontSize);
    // Every child has to be looked at.
    const isWithin = node.children.filter(check).length > 0;
    if (isWithin) legible.add(node);
    return isSet || isWithin;
  };
  tree.children.forEach(check);
  return legible;
}

/** Counts also the hidden elements inside of hidden ones. */
function removeHidden(tree: Root, isHidden: (element: Element) => boolean): number {
  let removed = 0;
  const stays = (node: RootContent): boolean => {
    if (node.type !== "element") return true;
    node.children = node.children.filter(stays) as ElementContent[];
    if (!isHidden(node)) return true;
    removed += 1;
    return false;
  };
  tree.children = tree.children.filter(stays);
  return removed;
}
