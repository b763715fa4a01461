/*
 * Writes a tree of HTML as markdown by walking it depth first: `processNode` gives each element to
 * the renderer of its tag, and text is escaped on its way into a `MarkdownOutput`. What surrounds
 * a node travels down in a `RenderState`, which is copied where something changes. Renderers that
 * must know their content first, as for links, quotes, items and cells, write it to a separate
 * output and then add the result to the outer one. The counters of lists, the rows of tables and
 * the room for addresses are shared objects that change during the walk.
 */
import type { Element, Nodes, Properties, Root } from "hast";
import { keepsLines } from "../tree/keeps-lines.ts";
import { escapeText } from "./escape-text.ts";
import {
  type LeftOutFormat,
  leftOutFormatsOf,
  linkTo,
  markWithinNotes,
  noteFormats,
  noteNumber,
  noteReplaced,
  ROOM_OF_ADDRESSES,
} from "./left-out-formats.ts";
import { quoteLines, tidyLines } from "./markdown-lines.ts";
import { MarkdownOutput } from "./markdown-output.ts";
import { renderTable, type TableCell, type TableOptions } from "./tables.ts";

export interface MarkdownOptions extends TableOptions {
  /**
   * Even without pictures, the `alt` text of one in a link is written.
   */
  readonly includeImages: boolean;
  /** Else only the text of links. */
  readonly includeLinks: boolean;
  /**
   * Matters only together with `includeImages`.
   */
  readonly includeTrackingPixels: boolean;
  /** Else tables are written as what is in them, run together. */
  readonly preserveTables: boolean;
  /** Notes the formats that the markdown leaves out, for `FormattedText`. */
  readonly notesFormats: boolean;
}

interface OpenList {
  readonly tagName: string;
  /**
   * Changes while the items are written, so all of them must see the same object.
   */
  nextNumber: number;
}

/** Where in the mail a node stands that is to be written. */
export interface RenderState {
  readonly options: MarkdownOptions;
  readonly output: MarkdownOutput;
  /**
   * The innermost comes last.
   */
  readonly openLists: readonly OpenList[];
  /** The marks around the text, none of which is written or noted twice. */
  readonly marks: readonly string[];
  /**
   * Text is then written unescaped, without marks or notes, since code would show them as signs.
   */
  readonly isPreformatted: boolean;
  /** Of the source, also outside of code. */
  readonly keepsLines: boolean;
  /** How many quotes the text stands in. */
  readonly quoteDepth: number;
  /**
   * One object for the whole mail. Copies of the state share it, so each noted link leaves less
   * room for those after it.
   */
  readonly addresses: { room: number };
  /** A picture in it is what one clicks on. */
  readonly isInLink: boolean;
  /** Of the open table. */
  readonly rows?: TableCell[][];
  /**
   * Set from a `tr` down to its cells. A cell that finds none is written like any other content.
   */
  readonly row?: TableCell[];
}

type Renderer = (element: Element, state: RenderState) => void;

/** Quotes that lie deeper add no marks, which would soon outweigh the text. */
const MAX_QUOTE_DEPTH = 32;
/** Markdown knows no longer ones. */
const MAX_ITEM_NUMBER = 999_999_999;

/** They stand on lines of their own. */
const LINES = (
  "address article aside caption center dd details div dl dt fieldset figcaption figure footer form header legend " +
  "main nav option section summary textarea"
).split(" ");

/**
 * A tag that is missing here is written as its content alone. `LINES` has to be defined above,
 * while the renderers and `each` are hoisted functions.
 */
const RENDERERS: ReadonlyMap<string, Renderer> = new Map<string, Renderer>([
  ...each(["script", "style", "meta", "noscript"], () => {}),
  ...each(["h1", "h2", "h3", "h4", "h5", "h6"], renderHeading),
  ...each(["em", "i"], (element, state) => renderMarked(element, state, "*")),
  ...each(["strong", "b"], (element, state) => renderMarked(element, state, "**")),
  ...each(["ul", "ol"], renderList),
  ...each(["td", "th"], renderCell),
  ...each(LINES, renderLines),
  ["code", (element, state) => renderMarked(element, state, "`")],
  ["a", renderLink],
  ["img", renderImage],
  ["p", renderParagraph],
  ["br", (_element, { output }) => output.add("  \n")],
  ["hr", (_element, { output }) => output.addBlock("\n\n---\n\n")],
  ["pre", renderPreformatted],
  ["blockquote", renderQuote],
  ["li", renderItem],
  ["table", renderWholeTable],
  ["tr", renderRow],
]);

export function astToMarkdown(tree: Root, options: MarkdownOptions): string {
  const output = new MarkdownOutput();
  const place = { openLists: [], marks: [], isPreformatted: false, keepsLines: false, quoteDepth: 0 };
  const state: RenderState = {
    options,
    output,
    ...place,
    addresses: { room: ROOM_OF_ADDRESSES },
    isInLink: false,
  };
  for (const child of tree.children) processNode(child, state);
  return tidyLines(output.toString());
}

/**
 * Other nodes, such as comments and the doctype, write nothing.
 */
export function processNode(node: Nodes, state: RenderState, parentTag?: string): void {
  if (node.type === "text") {
    renderText(node.value, state, parentTag);
  } else if (node.type === "element") {
    const render = RENDERERS.get(node.tagName.toLowerCase()) ?? renderContent;
    render(node, state);
  }
}

function renderText(text: string, state: RenderState, parentTag?: string): void {
  if (state.isPreformatted || parentTag === "code") {
    state.output.add(text);
    return;
  }
  // Has to come before the spaces are replaced, since `\s` also matches the non-breaking space and
  // would make an ordinary one of it.
  if (text.includes("\u00A0") && text.trim() === "") {
    state.output.addHardSpace();
    return;
  }
  // "a", two spaces, a line break, a space and "b" become "a b", or keep the line break with one
  // space on either side of it where lines are kept.
  const spaces = state.keepsLines ? /[^\S\n]+/g : /\s+/g;
  // Spaces are reduced first because `escapeText` finds headings and list signs only behind at
  // most one space at the beginning of a line.
  state.output.addText(escapeText(text.replace(spaces, " ")));
}

function renderContent(element: Element, state: RenderState): void {
  const formats = state.options.notesFormats ? leftOutFormatsOf(element) : [];
  if (formats.length === 0) renderChildren(element, state);
  else renderNoted(element, state, formats);
}

/** Its content, with notes of the formats that the markdown doesn't have. */
function renderNoted(element: Element, state: RenderState, formats: readonly LeftOutFormat[]): void {
  const { output, marks } = state;
  // A `del` within an `s` adds nothing, as both stand for "~~".
  const added = canNote(state) ? formats.filter((format) => !marks.includes(markOf(format))) : [];
  if (added.length === 0) {
    renderChildren(element, state);
    return;
  }
  const inner = output.fork();
  renderChildren(element, { ...state, output: inner, marks: [...marks, ...added.map(markOf)] });
  const content = noteFormats(inner.toString(), added);
  if (inner.hasBlocks) output.addBlock(content);
  else output.add(content);
}

/** In code, markup is text. */
const canNote = ({ isPreformatted, marks }: RenderState): boolean => !isPreformatted && !marks.includes("`");

/**
 * A link's format holds its address. Reduced to the bracket, links to different addresses count as
 * the same mark, so none is noted within another.
 */
const markOf = (format: LeftOutFormat): string => (format.startsWith("[") ? "[" : format);

function renderChildren(element: Element, state: RenderState): void {
  const tag = element.tagName.toLowerCase();
  // An element that doesn't decide this itself takes it over from around it.
  const areLinesKept = keepsLines(element) ?? state.keepsLines;
  const inner = areLinesKept === state.keepsLines ? state : { ...state, keepsLines: areLinesKept };
  for (const child of element.children) processNode(child, inner, tag);
}

function renderApart(element: Element, state: RenderState): string {
  return renderNew(element, state).toString().trim();
}

/**
 * Goes to `renderContent` and not through `processNode`, which would call the element's own
 * renderer again without end.
 */
function renderNew(element: Element, state: RenderState): MarkdownOutput {
  const output = new MarkdownOutput();
  renderContent(element, { ...state, output });
  return output;
}

function renderLines(element: Element, state: RenderState): void {
  state.output.startLine();
  renderContent(element, state);
  state.output.startLine();
}

function renderParagraph(element: Element, state: RenderState): void {
  state.output.add("\n\n");
  renderContent(element, state);
  state.output.add("\n\n");
}

function renderHeading(element: Element, state: RenderState): void {
  const output = renderNew(element, state);
  const text = output.toString().trim();
  // One that nobody closed may hold the rest of the mail.
  const isTitle = !output.hasBlocks && !text.includes("\n\n");
  const title = isTitle ? text.replace(/\s*\n\s*/g, " ") : text;
  // The table of renderers sends only `h1` to `h6` here, so the rest of the name is a digit: "h3"
  // gives 3.
  const level = Number(element.tagName.slice(1));
  // An empty heading writes nothing, not even its signs.
  if (title) state.output.addBlock(`\n\n${"#".repeat(level)} ${title}\n\n`);
}

function renderMarked(element: Element, state: RenderState, mark: string): void {
  if (state.isPreformatted || state.marks.includes(mark)) {
    renderContent(element, state);
    return;
  }
  // The mark is in the state before the content is written, so a `b` within a `strong` finds it
  // there and adds no second pair.
  renderEnclosed(element, { ...state, marks: [...state.marks, mark] }, mark, mark);
}

function renderLink(element: Element, outer: RenderState): void {
  const { href } = element.properties;
  const state = { ...outer, isInLink: Boolean(href) };
  const { includeLinks, notesFormats } = state.options;
  // Called once per link, and only where a note is possible, because `noteLink` uses up room.
  const link = notesFormats && canNote(state) ? noteLink(href, state) : [];
  if (includeLinks && href && !state.isPreformatted) {
    const after = `](${toTarget(String(href))})`;
    // With notes on, the array is passed even if it is empty. Brackets without a noted link are
    // then still marked as belonging only to the text without formats.
    renderEnclosed(element, state, "[", after, notesFormats ? link : undefined);
  } else if (link.length > 0) {
    // This path skips `renderContent`, so the element's own formats, such as a line through it,
    // have to be added here.
    renderNoted(element, state, [...leftOutFormatsOf(element), ...link]);
  } else {
    renderContent(element, state);
  }
}

function noteLink(href: Properties[string], { addresses }: RenderState): readonly LeftOutFormat[] {
  const link = linkTo(href);
  // A link that no longer fits goes without a note, but a shorter one after it may still get its
  // own.
  if (!link || link.length > addresses.room) return [];
  addresses.room -= link.length;
  return [link];
}

/** An address in which nothing ends the link too early. */
function toTarget(address: string): string {
  return address
    .trim()
    .replace(/[\s<>\p{Cc}]/gu, encodeURIComponent)
    .replaceAll("(", "%28")
    .replaceAll(")", "%29");
}

/** Markdown knows marks only close to a text, and only within a paragraph. Formats that are noted may reach further. */
function renderEnclosed(
  element: Element,
  state: RenderState,
  before: string,
  after: string,
  formats?: readonly LeftOutFormat[],
): void {
  const { output } = state;
  const inner = output.fork();
  renderContent(element, { ...state, output: inner });
  const content = inner.toString();
  const text = content.trim();
  const noted = formats ? noteFormats(content, formats) : content;
  // Blocks can't stand between marks, so they are written without them, though with the notes of a
  // link.
  if (inner.hasBlocks) {
    output.addBlock(noted);
  } else if (text === "" || text.includes("\n\n")) {
    output.add(noted);
  } else {
    // Spaces around the text are moved outside of the marks: for " a " and "**", `start` is 1, and
    // what is written is a space, "**a**" and a space.
    const start = content.indexOf(text);
    output.add(content.slice(0, start));
    // Links bring formats, and their brackets are noted as replaced. Emphasis brings none, and its
    // marks go inside the notes that lie around the text.
    output.add(
      formats
        ? noteReplaced(before) + noted.trim() + noteReplaced(after)
        : markWithinNotes(text, before, after),
    );
    output.add(content.slice(start + text.length));
  }
}

function renderImage({ properties }: Element, { options, output, isInLink }: RenderState): void {
  const { src, alt } = properties;
  const name = String(alt ?? "").trim();
  // Words may stand right beside it.
  if (!options.includeImages && isInLink && name) output.addText(escapeText(` ${name} `));
  if (!options.includeImages || !src) return;
  if (options.includeTrackingPixels || !looksLikeTrackingPixel(properties)) {
    output.add(`![${alt ?? ""}](${toTarget(String(src))})`);
  }
}

function looksLikeTrackingPixel({ src, alt, width, height }: Properties): boolean {
  // Both sides must be 1, so a line of 1 by 600 isn't left out for its size. Without an `alt`
  // text, "track" anywhere in the address is enough.
  return (String(width) === "1" && String(height) === "1") || (!alt && String(src).includes("track"));
}

function renderPreformatted(element: Element, state: RenderState): void {
  // Blank lines at the beginning go, but the indentation of the first line with text stays.
  const content = renderNew(element, { ...state, isPreformatted: true });
  // The first line may be indented like the others.
  const text = content
    .toString()
    .replace(/^\s*\n/, "")
    .trimEnd();
  if (text) state.output.addBlock(`\n\n\`\`\`\n${text}\n\`\`\`\n\n`);
}

function renderQuote(element: Element, state: RenderState): void {
  const quoteDepth = state.quoteDepth + 1;
  // The 33rd quote and those within it become paragraphs of the 32nd.
  if (quoteDepth > MAX_QUOTE_DEPTH) {
    renderParagraph(element, state);
    return;
  }
  // The text has to be complete and tidied first, because the marks are put before its lines.
  const text = tidyLines(renderApart(element, { ...state, quoteDepth }));
  if (text) state.output.addBlock(`\n\n${quoteLines(text)}\n\n`);
}

function renderList(element: Element, state: RenderState): void {
  const { start } = element.properties;
  const list = { tagName: element.tagName, nextNumber: readNumber(start) ?? 1 };
  state.output.add("\n");
  // The array is new but the list objects are the same, so an outer list goes on counting after an
  // inner one. With `start` at 2, the first item is 2.
  renderContent(element, { ...state, openLists: [...state.openLists, list] });
  state.output.add("\n");
}

function renderItem(element: Element, state: RenderState): void {
  const text = renderApart(element, state);
  // Numbered items are all written as "1.", with the real number in a note before it. It is taken
  // before the text is checked, so an empty item counts too. Items outside of any list get "-".
  const marker = state.openLists.at(-1)?.tagName === "ol" ? `${numberItem(element, state)}1.` : "-";
  // Code has to begin on a line of its own.
  if (text) state.output.addBlock(`${marker}${text.startsWith("```") ? "\n" : " "}${text}\n`);
}

/** A note of the item's number, unless that is what every item has. */
function numberItem({ properties }: Element, state: RenderState): string {
  const { options, openLists } = state;
  const list = openLists.at(-1)!;
  // A `value` overrules the count and moves it: after an item with 5 comes 6. This happens even
  // when no note is written.
  const number = readNumber(properties.value) ?? list.nextNumber;
  list.nextNumber = number + 1;
  // Another sign behind the number tells a list from the one that it lies in.
  const isInner = openLists.filter(({ tagName }) => tagName === "ol").length % 2 === 0;
  // The outermost numbered list has "2.", one within it "2)", and a third level "2." again.
  // Bulleted lists between them don't count.
  const written = `${number}${isInner ? ")" : "."}`;
  return options.notesFormats && canNote(state) && written !== "1." ? noteNumber(written) : "";
}

function readNumber(value: Properties[string]): number | undefined {
  // `Number(null)` would be 0, so null is made undefined, which gives NaN and is turned down
  // below.
  const number = Number(value ?? undefined);
  // Fractions, negative numbers and those that are too large give undefined, and the callers fall
  // back to their own count.
  return Number.isInteger(number) && number >= 0 && number <= MAX_ITEM_NUMBER ? number : undefined;
}

function renderWholeTable(table: Element, state: RenderState): void {
  if (!state.options.preserveTables) {
    renderContent(table, state);
    return;
  }
  const rows: TableCell[][] = [];
  // Rows are collected through the state, however deep they lie in `thead` or `tbody`. The content
  // is walked before the table is written, since `renderTable` needs all rows.
  renderContent(table, { ...state, rows, row: undefined });
  if (rows.length > 0) state.output.addBlock(`\n\n${renderTable(table, rows, state.options)}\n\n`);
}

function renderRow(element: Element, state: RenderState): void {
  const row: TableCell[] = [];
  // Without an open table no row is begun, so the cells write straight to the output. This is how
  // tables are run together when they aren't preserved.
  renderContent(element, state.rows ? { ...state, row } : state);
  if (row.length > 0) state.rows?.push(row);
}

/** Tables inside the cell are none of the outer table's business. */
function renderCell(element: Element, state: RenderState): void {
  if (!state.row) {
    renderContent(element, state);
    return;
  }
  const { colSpan, rowSpan } = element.properties;
  const text = renderApart(element, { ...state, rows: undefined, row: undefined });
  // A span that is missing, zero or no number counts as 1.
  state.row.push({ text, columns: Number(colSpan) || 1, rows: Number(rowSpan) || 1 });
}

function each(tagNames: readonly string[], renderer: Renderer): [string, Renderer][] {
  return tagNames.map((tagName) => [tagName, renderer]);
}
