import { visit } from "unist-util-visit";
import { hasTooMuchMarkup } from "../../../../../../shared/markdown/has-too-much-markup.ts";
import { MarkdownSource } from "../markdown/markdown-source.ts";

/** Where the pictures in a markdown text lie, as the text says. */
export function pictureLinksIn(markdown: string): string[] {
  const links: string[] = [];
  // To parse a text takes long, and most show no picture.
  if (!markdown.includes("![") || hasTooMuchMarkup(markdown)) return links;
  visit(new MarkdownSource(markdown).tree, "image", ({ url }) => {
    if (url) links.push(url);
  });
  return links;
}
