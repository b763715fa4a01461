/*
 * Turns the part of a Word document kept in a block's metadata into a syntax tree.
 * buildWordDomainAst takes the fragment from the metadata, and wordFragmentToNodes picks the
 * conversion by the fragment's type. Tables go down through rows and cells to paragraphs, and
 * notes also end in paragraphs, whose runs become text, media or links to notes. The metadata are
 * passed along the whole way, because a note's link needs the datastore's id and a row needs its
 * block type. Nothing is changed in place or kept between calls.
 */
import { isRecord, type PlainRecord } from "../../../../../../shared/values.ts";
import { buildInternalUri } from "../build-internal-uri.ts";
import type { ParsedTree } from "../parsed-tree.ts";
import type { SyntaxNode } from "../syntax-node.ts";
import type {
  WordFormatting,
  WordFragment,
  WordFragmentRun,
  WordMedia,
  WordNote,
  WordParagraph,
  WordTableCell,
  WordTableRow,
} from "./word-fragment.ts";

/**
 * Labels that stand for a checkbox, with their state. The key may be undefined so that an item
 * without a label can be looked up too.
 */
const BOXES: ReadonlyMap<string | undefined, boolean> = new Map([
  ["☐", false],
  ["☑", true],
  ["☒", true],
]);

/** The tree of a block of a Word document, if its metadata hold that part of the document. */
export function buildWordDomainAst(_text: string, metadata: PlainRecord = {}): ParsedTree | undefined {
  const fragment = isRecord(metadata.original) ? metadata.original.wordAst : undefined;
  // The cast checks nothing. A record of an unknown type ends in the default case below and gives
  // no nodes.
  const children = isRecord(fragment)
    ? wordFragmentToNodes(fragment as unknown as WordFragment, metadata)
    : [];
  // Without nodes there is no tree, rather than an empty one, so that the caller can tell that it
  // must use something else.
  if (children.length === 0) return undefined;
  return { type: "DomainAST", ast: { type: "root", children }, tool: "custom" };
}

export function wordFragmentToNodes(fragment: WordFragment, metadata: PlainRecord): SyntaxNode[] {
  const toNode = (paragraph: WordParagraph) => wordParagraphToNode(paragraph, metadata);
  switch (fragment.type) {
    case "wordParagraph":
      return [toNode(fragment)];
    case "wordTable": {
      const children = fragment.rows.map((row) => rowToNode(row, metadata));
      // One header row anywhere is enough to mark the whole table.
      const hasHeaders = fragment.rows.some(({ isHeaderRow }) => isHeaderRow);
      return [{ type: "table", hasHeaders, children } as SyntaxNode];
    }
    case "wordTableRow":
      // The text of a row's own block is that of the cells below it.
      return [isBlockOfRow(metadata) ? { type: "tableRow" } : rowToNode(fragment, metadata)];
    case "wordTableCell":
      return paragraphsOf(fragment).map(toNode);
    case "wordNote":
      return [noteToNode(fragment, metadata)];
    default:
      return [];
  }
}

/**
 * Tells a row that is a block of its own from a row met within its table, which needs its cells.
 */
const isBlockOfRow = ({ processed_data }: PlainRecord): boolean =>
  isRecord(processed_data) && processed_data.blockType === "table-row";

const rowToNode = ({ cells }: WordTableRow, metadata: PlainRecord): SyntaxNode => ({
  type: "tableRow",
  children: cells.map((cell) => {
    const children = paragraphsOf(cell).map((paragraph) => wordParagraphToNode(paragraph, metadata));
    return { type: "tableCell", colSpan: cell.colSpan, children } as SyntaxNode;
  }),
});

/**
 * A cell without paragraphs gets a single one made of its plain text, so a cell has at least one
 * paragraph, even if that is empty.
 */
const paragraphsOf = ({ paragraphs, text }: WordTableCell): readonly WordParagraph[] =>
  paragraphs.length > 0 ? paragraphs : [{ type: "wordParagraph", runs: [{ type: "text", text }] }];

export function wordParagraphToNode(
  { runs, headingLevel, list }: WordParagraph,
  metadata: PlainRecord = {},
): SyntaxNode {
  const children = runs.map((run) => runToNode(run, metadata));
  // A heading level wins over a list. The list then gives only its label, as text in front: label
  // "1.2" and text "x" read "1.2 x". Level 0 counts as no heading.
  if (headingLevel) {
    const number = list?.label ? [textNode(`${list.label} `)] : [];
    return { type: "heading", depth: headingLevel, children: [...number, ...children] } as SyntaxNode;
  }
  if (!list) return { type: "paragraph", children };
  // The order falls back to the start, and the start to 1: with only start 4 the item gets 4, with
  // neither it gets 1. An item that isn't numbered gets 0 below, whatever its order says.
  const { level: depth, label, markerType, start = 1, order = start } = list;
  const ordered = markerType === "number";
  const checked = BOXES.get(label);
  const item = { type: "listItem", depth, ordered, listOrder: ordered ? order : 0, children };
  // The comparison is with undefined because an empty box gives false, which must still make a
  // checkbox. A box is dropped as a label; one like "c)" is kept.
  return { ...item, ...(checked === undefined ? { label } : { checked }) } as SyntaxNode;
}

function noteToNode({ label, author, paragraphs }: WordNote, metadata: PlainRecord): SyntaxNode {
  // Only the children of the first paragraph are used, so that the author's name can stand on the
  // same line: "Ann: " in bold, then the text. If the first is a heading or list item, it becomes
  // a plain paragraph here; the others keep their form. A note without paragraphs still gets one.
  const [first, ...others] = paragraphs.map((paragraph) => wordParagraphToNode(paragraph, metadata));
  const name = author ? [{ type: "strong", children: [textNode(`${author}: `)] }] : [];
  const beginning = { type: "paragraph", children: [...name, ...(first?.children ?? [])] };
  return { type: "listItem", ordered: true, label, children: [beginning, ...others] } as SyntaxNode;
}

function runToNode(run: WordFragmentRun, { datastoreId }: PlainRecord): SyntaxNode {
  if (run.type === "media") {
    const url = run.formatting?.url;
    // Of the formatting, only a link says something of a picture.
    return wrapWordRunFormatting(buildWordMediaNode(run.media), url ? { url } : {});
  }
  // A missing run.url arrives as undefined, which lets the parameter's default take the link from
  // the formatting.
  if (run.type === "text") return wrapWordRunFormatting(textNode(run.text), run.formatting, run.url);
  const { uid, label } = run.note;
  const url = buildInternalUri(datastoreId, "block", uid);
  return {
    type: "superscript",
    children: [{ type: "link", url, children: [textNode(label)] } as SyntaxNode],
  };
}

export function wrapWordRunFormatting(
  node: SyntaxNode,
  formatting: WordFormatting = {},
  url = formatting.url,
): SyntaxNode {
  const { bold, italic, underline, strikethrough, highlight, verticalAlign } = formatting;
  // The order decides the nesting: each wrapper encloses those before it, so the link is outermost
  // and underline innermost. A bold text with a link becomes link, strong, text. Entries that
  // don't apply are falsy and are passed over.
  const wrappers = [
    // Fonts, sizes and colours are those of the reader's own window.
    underline && { type: "wordStyledSpan", style: { underline } },
    highlight && highlight !== "none" && { type: "wordHighlight", color: highlight },
    verticalAlign && { type: verticalAlign },
    strikethrough && { type: "delete" },
    italic && { type: "emphasis" },
    bold && { type: "strong" },
    url && { type: "link", url },
  ];
  return wrappers.reduce<SyntaxNode>(
    (inner, wrapper) => (wrapper ? { ...wrapper, children: [inner] } : inner),
    node,
  );
}

/**
 * Whatever isn't of an image type becomes a file. Width and height stand on the node, and in its
 * data both by themselves and under dimensions; without dimensions, none of them is set.
 */
export function buildWordMediaNode(media: WordMedia): SyntaxNode {
  const { assetUri, filename, mimeType, resourceUri, sha256, relationshipId, partPath, dimensions } = media;
  return {
    type: mimeType.startsWith("image/") ? "image" : "file",
    url: assetUri,
    alt: filename,
    title: filename,
    ...dimensions,
    data: {
      source: "content",
      asset_uri: assetUri,
      resource_uri: resourceUri,
      sha256,
      filename,
      mime_type: mimeType,
      relationshipId,
      packagePart: partPath,
      ...(dimensions && { dimensions, ...dimensions }),
    },
  } as SyntaxNode;
}

const textNode = (value: string): SyntaxNode => ({ type: "text", value }) as SyntaxNode;
