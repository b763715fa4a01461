import type { Definition } from "mdast";
import { visit } from "unist-util-visit";
import { picturesInHtml } from "./html-with-pictures.ts";
import { MarkdownSource } from "./markdown-source.ts";

export interface MarkdownLink {
  readonly url: string;
  readonly isPicture: boolean;
}

/** The links and pictures of a note's text, however they are written, in their order. */
export function linksIn(markdown: string): MarkdownLink[] {
  const { tree } = new MarkdownSource(markdown);
  const definitions = new Map<string, Definition>();
  visit(tree, "definition", (node) => {
    if (!definitions.has(node.identifier)) definitions.set(node.identifier, node);
  });
  const links: MarkdownLink[] = [];
  const add = (url: string | undefined, isPicture: boolean) => {
    if (url) links.push({ url, isPicture });
  };
  visit(tree, (node) => {
    if (node.type === "link") add(node.url, false);
    else if (node.type === "image") add(node.url, true);
    else if (node.type === "linkReference") add(definitions.get(node.identifier)?.url, false);
    else if (node.type === "imageReference") add(definitions.get(node.identifier)?.url, true);
    else if (node.type === "html") for (const { url } of picturesInHtml(node.value)) add(url, true);
  });
  return links;
}
