import type { Definition, Html, ImageReference, LinkReference } from "mdast";
import { visit } from "unist-util-visit";
import { pictureLinksInHtml } from "./html-with-pictures.ts";
import { MarkdownSource, type Range } from "./markdown-source.ts";

export interface MarkdownLink {
  readonly url: string;
  readonly isPicture: boolean;
  /** Where its address stands, with the signs around that: `<a b.png>`. */
  readonly place?: Range | undefined;
  /** `[sea]: a.png`, to which other links refer. */
  readonly isDefinition?: boolean;
  /** `![the sea][sea]`, which a definition explains. An address could stand in the place of its name. */
  readonly isExplained?: boolean;
}

/** The links and pictures of a note's text, however they are written, in their order. */
export function linksIn(markdown: string): MarkdownLink[] {
  const source = new MarkdownSource(markdown);
  const { tree } = source;
  const definitions = new Map<string, Definition>();
  visit(tree, "definition", (node) => {
    if (!definitions.has(node.identifier)) definitions.set(node.identifier, node);
  });
  const links: MarkdownLink[] = [];
  const add = ({ url, ...link }: Omit<MarkdownLink, "url"> & { readonly url: string | undefined }) => {
    if (url) links.push({ url, ...link });
  };
  visit(tree, (node) => {
    const isPicture = node.type === "image" || node.type === "imageReference";
    if (node.type === "link" || node.type === "image") {
      add({ url: node.url, isPicture, place: source.addressOf(node) });
    } else if (node.type === "linkReference" || node.type === "imageReference") {
      const { url } = definitions.get(node.identifier) ?? {};
      add({ url, isPicture, place: placeOfName(node, markdown), isExplained: true });
    } else if (node.type === "definition") {
      add({ url: node.url, isPicture, place: source.addressOf(node), isDefinition: true });
    } else if (node.type === "html") links.push(...findPictures(node, markdown));
  });
  return links;
}

/** Of `[sea]` behind the text of a link, which may also be the name itself. */
function placeOfName(
  { position, referenceType }: LinkReference | ImageReference,
  markdown: string,
): Range | undefined {
  const end = position?.end.offset;
  if (end === undefined || referenceType === "shortcut") return end === undefined ? end : { start: end, end };
  const [name = ""] = /\[(?:\\.|[^\\[\]])*\]$/s.exec(markdown.slice(position!.start.offset, end)) ?? [];
  return { start: end - name.length, end };
}

function findPictures({ value, position }: Html, markdown: string): MarkdownLink[] {
  let from = position?.start.offset ?? 0;
  return pictureLinksInHtml(value).map(({ url, attribute }) => {
    const start = markdown.indexOf(attribute, from);
    if (start < 0) return { url, isPicture: true };
    from = start + attribute.length;
    const [, name = "", address = ""] = /^([^=]*=\s*["']?)(.*?)["']?$/s.exec(attribute) ?? [];
    const place = { start: start + name.length, end: start + name.length + address.length };
    return { url, isPicture: true, place };
  });
}
