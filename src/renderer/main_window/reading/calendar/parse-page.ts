/*
 * Turns HTML into a hast tree that keeps text, elements and three of their attributes.
 */
import type { ElementContent, Root } from "hast";

/** What stands in a page. Nothing in it runs or is loaded. */
export const parsePage = (html: string): Root => ({
  type: "root",
  children: contentOf(new DOMParser().parseFromString(html, "text/html").body),
});

/**
 * Calls itself for the children of each element. Nodes that are neither text nor elements, such as
 * comments, give an empty list, which flatMap drops.
 */
const contentOf = (parent: Node): ElementContent[] =>
  [...parent.childNodes].flatMap((node): ElementContent | [] => {
    if (node instanceof Text) return { type: "text", value: node.data };
    if (!(node instanceof Element)) return [];
    const attributeOf = (name: string) => node.getAttribute(name) ?? undefined;
    const properties = {
      href: attributeOf("href"),
      start: attributeOf("start"),
      hidden: node.hasAttribute("hidden"),
    };
    return { type: "element", tagName: node.localName, properties, children: contentOf(node) };
  });
