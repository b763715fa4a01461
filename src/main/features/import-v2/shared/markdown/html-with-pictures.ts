/*
 * Turns HTML of a note into markdown nodes, or into the pictures and picture addresses in it. The
 * exported functions share parse, which yields no nodes for HTML without an `<img` tag or with too
 * many tags, so they then return nothing. For reading, toBlocks splits the nodes into headings and
 * paragraphs, toInlines flattens what lies in a line, and withoutEdges trims the blanks at its
 * ends.
 */
import type { Element, RootContent as HtmlNode } from "hast";
import { fromHtml } from "hast-util-from-html";
import type { Image, Paragraph, PhrasingContent, RootContent } from "mdast";

const LINE_END = "\n";
const PICTURE = /<img\s/i;
/** A page that somebody pasted has more, and tags that lie in each other without end would overflow the stack. */
const MAX_TAGS = 2000;
const HEADING = /^h([1-6])$/;
const BLOCKS: ReadonlySet<string> = new Set(
  "address article aside blockquote center dd details div dl dt figcaption figure footer header h1 h2 h3 h4 h5 h6 hr li main nav ol p pre section summary table tbody td tfoot th thead tr ul".split(
    " ",
  ),
);
const UNSEEN: ReadonlySet<string> = new Set(["script", "style", "template", "title"]);

interface PictureLink {
  readonly url: string;
  /** As the tag has it: `src="sea.png"`. */
  readonly attribute: string;
}

/** The pictures that a piece of HTML in a note shows. */
export const picturesInHtml = (html: string): Image[] => parse(html).flatMap(picturesIn);

export const pictureLinksInHtml = (html: string): PictureLink[] =>
  parse(html)
    .flatMap(elementsIn)
    .flatMap((element) => {
      // The positions of single attributes are known only because parse asks for them with
      // `verbose`.
      const { start, end } = element.data?.position?.properties?.src ?? {};
      return toPicture(element).map(({ url }) => ({
        url,
        attribute: html.slice(start?.offset, end?.offset),
      }));
    });

/** What a reader sees of a piece of HTML that shows pictures; nothing of any other. */
export function readHtmlWithPictures(html: string): RootContent[] {
  const nodes = parse(html);
  return nodes.flatMap(picturesIn).length > 0 ? toBlocks(nodes) : [];
}

/**
 * A split at `<` gives one piece more than there are signs, so 1999 of them pass and 2000 do not;
 * closing tags count too. The limit on the pieces ends the split early for a huge page.
 */
const parse = (html: string): readonly HtmlNode[] =>
  PICTURE.test(html) && html.split("<", MAX_TAGS + 1).length <= MAX_TAGS
    ? fromHtml(html, { fragment: true, verbose: true }).children
    : [];

const picturesIn = (node: HtmlNode): Image[] => elementsIn(node).flatMap(toPicture);

const elementsIn = (node: HtmlNode): Element[] =>
  node.type === "element" ? [node, ...node.children.flatMap(elementsIn)] : [];

function toPicture({ tagName, properties: { src, alt, title } }: Element): Image[] {
  if (tagName !== "img" || !src) return [];
  return [{ type: "image", url: String(src), alt: String(alt ?? ""), title: title ? String(title) : null }];
}

/**
 * Inline nodes gather in `line` until a block element or the end closes it: `a<p>b</p>c` becomes
 * three paragraphs. Blocks inside an inline element get no paragraph of their own, as toInlines
 * flattens them.
 */
function toBlocks(nodes: readonly HtmlNode[]): RootContent[] {
  const blocks: RootContent[] = [];
  let line: PhrasingContent[] = [];
  const endLine = () => {
    blocks.push(...toParagraph(line));
    line = [];
  };
  for (const node of nodes) {
    if (node.type !== "element" || !BLOCKS.has(node.tagName)) {
      line.push(...toInlines(node));
      continue;
    }
    endLine();
    // `h2` gives "2"; `hr` and `header` give undefined and are walked like other blocks.
    const depth = HEADING.exec(node.tagName)?.[1];
    if (depth)
      blocks.push({
        type: "heading",
        depth: Number(depth) as 1,
        children: withoutEdges(node.children.flatMap(toInlines)),
      });
    else blocks.push(...toBlocks(node.children));
  }
  endLine();
  return blocks;
}

function toParagraph(line: readonly PhrasingContent[]): Paragraph[] {
  const children = withoutEdges(line);
  // Also true of a line with no nodes, so that two blocks in a row leave no empty paragraph
  // between them.
  const isBlank = children.every((node) => node.type === "text" && node.value === LINE_END);
  return isBlank ? [] : [{ type: "paragraph", children }];
}

/** Blanks at the ends of a line only lay out its source. */
function withoutEdges(line: readonly PhrasingContent[]): PhrasingContent[] {
  const isEdge = (node: PhrasingContent | undefined) =>
    !node || (node.type === "text" && node.value === LINE_END);
  return line.flatMap((node, index) => {
    // A text that equals LINE_END comes from `<br>`, since toInlines turns each line end of the
    // source into a blank.
    if (node.type !== "text" || node.value === LINE_END) return node;
    // `a <br> b` loses the blanks on both sides of the break, while `a <b>b</b>` keeps its blank,
    // as its neighbour is no edge.
    const start = isEdge(line[index - 1]) ? node.value.trimStart() : node.value;
    const value = isEdge(line[index + 1]) ? start.trimEnd() : start;
    return value === "" ? [] : { type: "text", value };
  });
}

function toInlines(node: HtmlNode): PhrasingContent[] {
  if (node.type === "text") return [{ type: "text", value: node.value.replace(/\s+/g, " ") }];
  if (node.type !== "element" || UNSEEN.has(node.tagName)) return [];
  const children = node.children.flatMap(toInlines);
  const { href } = node.properties;
  switch (node.tagName) {
    case "img":
      return toPicture(node);
    case "br":
      return [{ type: "text", value: LINE_END }];
    case "a":
      return href && children.length > 0 ? [{ type: "link", url: String(href), children }] : children;
    case "b":
    case "strong":
      return [{ type: "strong", children }];
    case "i":
    case "em":
      return [{ type: "emphasis", children }];
    default:
      return children;
  }
}
