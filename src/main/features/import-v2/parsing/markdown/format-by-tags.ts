/*
 * Pairs the inline HTML tags among the children of a node and puts formatted nodes in place of
 * what they enclose. Each tag is first written down as text, and an opening one that is known is
 * also remembered with its place. A closing tag that finds its partner takes everything from that
 * place on and hands it to the partner's format; tags without a partner simply stay text.
 */
import type { Html, Parent, Parents, PhrasingContent, Root } from "mdast";
import { visit } from "unist-util-visit";
import { plainText } from "../../shared/markdown/plain-text.ts";
import { parseTagAttributes } from "./parse-tag-attributes.ts";

interface RaisedText extends Parent {
  type: "superscript" | "subscript";
  children: PhrasingContent[];
}

declare module "mdast" {
  interface PhrasingContentMap {
    raisedText: RaisedText;
  }
  interface RootContentMap {
    raisedText: RaisedText;
  }
}

type Format = (content: PhrasingContent[], attributes: string) => PhrasingContent[];

/**
 * Splits `<a href="x">` into no slash, the name `a` and the attributes ` href="x"`. A comment such
 * as `<!-- ? -->` does not match; its name is then empty, and it stays text.
 */
const TAG = /^<(\/?)([a-z][a-z\d]*)(\s.*?)?\/?>$/is;

const bold: Format = (children) => [{ type: "strong", children }];
const crossedOut: Format = (children) => [{ type: "delete", children }];
const slanted: Format = (children) => [{ type: "emphasis", children }];
/**
 * Inline code has a value and no children, so formats inside it are reduced to their text.
 */
const code: Format = (children) => [{ type: "inlineCode", value: children.map(plainText).join("") }];
const plain: Format = (children) => children;
const link: Format = (children, attributes) => {
  const url = parseTagAttributes(attributes).get("href");
  return url ? [{ type: "link", url, children }] : children;
};
const raised =
  (type: RaisedText["type"]): Format =>
  (children) => [{ type, children }];

const FORMATS: ReadonlyMap<string, Format> = new Map([
  ...["b", "strong"].map((name) => [name, bold] as const),
  ...["i", "em", "cite", "var"].map((name) => [name, slanted] as const),
  ...["code", "kbd", "samp", "tt"].map((name) => [name, code] as const),
  ...["s", "del", "strike"].map((name) => [name, crossedOut] as const),
  ...["u", "ins", "mark", "span", "font", "small", "big", "center", "div", "p"].map(
    (name) => [name, plain] as const,
  ),
  ["a", link],
  ["sup", raised("superscript")],
  ["sub", raised("subscript")],
]);

/**
 * Formats what stands between two tags as they say. A tag that formats nothing belongs to the text, such as that of
 * `List<String>` or of a question about HTML.
 */
export function formatByTags(tree: Root): void {
  visit(tree, (node) => {
    // HTML right below the root is a block of its own and not a tag within a line, so the root is
    // left out.
    if ("children" in node && node.type !== "root" && node.children.some(isInlineTag)) formatChildren(node);
  });
}

const isInlineTag = (node: { type: string }): boolean => node.type === "html";

function formatChildren(parent: Parents): void {
  const written: PhrasingContent[] = [];
  const open: { name: string; attributes: string; place: number }[] = [];
  for (const node of parent.children as PhrasingContent[]) {
    if (node.type !== "html") {
      written.push(node);
      continue;
    }
    const [, slash, tagName = "", attributes = ""] = TAG.exec(node.value) ?? [];
    const name = tagName.toLowerCase();
    // The innermost open tag of that name is the partner. Closing tags of unknown names find none,
    // as only names in `FORMATS` are ever opened.
    const opening = slash ? open.findLastIndex((tag) => tag.name === name) : -1;
    if (opening >= 0) {
      const { place, attributes: ofOpening } = open[opening]!;
      // The first node taken out is the text of the opening tag, which is dropped. For
      // `a<b>c</b>`, the list is `a`, `<b>`, `c` and the place 1, so `a` remains and `c` becomes
      // strong.
      const [, ...content] = written.splice(place);
      written.push(...FORMATS.get(name)!(content, ofOpening));
      // Tags opened after the partner are forgotten too, since their places lie in the part just
      // taken out. In `<b><i>x</b>`, the `<i>` stays as text within the strong node.
      open.length = opening;
    } else {
      if (!slash && FORMATS.has(name)) open.push({ name, attributes, place: written.length });
      written.push(textOfTag(node, name));
    }
  }
  parent.children = written as typeof parent.children;
}

function textOfTag({ value }: Html, name: string): PhrasingContent {
  return { type: "text", value: name === "br" ? "\n" : value };
}
