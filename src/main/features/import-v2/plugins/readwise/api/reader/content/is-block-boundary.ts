import type { Element, Nodes, Parents } from "hast";
import {
  hasContent,
  isHidden,
  isSkipped,
  SEMANTIC_BLOCK_ELEMENTS,
  tagOf,
  withoutWhiteSpace,
} from "./html-elements.ts";

const VISUAL_PROPERTIES: ReadonlySet<string> = new Set(
  "background background-color background-image border border-left border-top border-bottom border-right".split(
    " ",
  ),
);
const DEFAULT_CSS_VALUES: ReadonlySet<string> = new Set(
  " none 0 0px initial inherit unset transparent auto normal".split(" "),
);

export function isBlockBoundary(node: Nodes, parentNode: Parents): boolean {
  if (node.type !== "element" || isSkipped(node)) return false;
  const tag = tagOf(node);
  if (tag === "img") return isStandaloneImage(node, parentNode);
  if (SEMANTIC_BLOCK_ELEMENTS.has(tag)) return true;
  if (tag !== "div" || isHidden(node) || isBlankContent(node)) return false;
  return hasVisualStyling(node) || hasContent(node);
}

/** Not one in the middle of a text. */
export function isStandaloneImage(image: Element, parentNode: Parents): boolean {
  if (image.tagName !== "img") return false;
  if (parentNode.type === "root") return true;
  const tag = tagOf(parentNode);
  return (tag === "div" || SEMANTIC_BLOCK_ELEMENTS.has(tag)) && withoutWhiteSpace(parentNode).length === 1;
}

/** Many pages keep their paragraphs apart with empty ones. */
export function isBlankContent(div: Element): boolean {
  if (div.tagName !== "div") return false;
  const [first, ...others] = withoutWhiteSpace(div);
  return !first || (others.length === 0 && tagOf(first) === "br");
}

export function hasVisualStyling({ properties }: Element): boolean {
  if (typeof properties.style !== "string") return false;
  return properties.style.split(";").some((declaration) => {
    const colon = declaration.indexOf(":");
    if (colon < 0) return false;
    const name = declaration.slice(0, colon).trim().toLowerCase();
    const value = declaration
      .slice(colon + 1)
      .trim()
      .toLowerCase();
    return VISUAL_PROPERTIES.has(name) && !DEFAULT_CSS_VALUES.has(value);
  });
}
