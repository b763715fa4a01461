import { fenceCode } from "../../../features/import-v2/shared/markdown/fence-code.ts";
import type { TreeRow } from "../working-database/rows.ts";
import { type MarkdownBlockInfo, readMarkdownBlockInfo } from "./markdown-block-info.ts";

type MarkdownRow = Pick<TreeRow, "content" | "metadata" | "depth">;

interface OpenBlock {
  readonly info: MarkdownBlockInfo;
  /** What stands before each line of what lies in it. */
  readonly inside: string;
}

/** Only what lies in them has text. */
const WITHOUT_TEXT = new Set(["file", "list", "blockquote"]);
const FOLD_SIGNS: Readonly<Record<string, string>> = { open: "+", closed: "-" };
const STORED_MARKER = /^(?:[-*+]|\d{1,9}[.)])(?: |$)/;
const STORED_BOX = /^\[[ xX]\](?: |$)/;
const CODE_INDENTATION = 4;
const IS_CODE = /^(?:[`~]{3}| {4}|\t)/;

/**
 * A note that was imported from Markdown, as it was.
 * @uncalled For a note as one text. Exports write it piece by piece.
 */
export function serializeMarkdownPassthrough(rows: readonly MarkdownRow[]): string {
  // Properties are read at the top alone.
  const isFrontmatter = (row: MarkdownRow) => readMarkdownBlockInfo(row).blockType === "frontmatter";
  const frontmatter = rows.filter(isFrontmatter);
  const others = frontmatter.length > 0 ? rows.filter((row) => !isFrontmatter(row)) : rows;
  return [...writeMarkdownPassthrough([...frontmatter, ...others])].join("");
}

/** The same text piece by piece, in the order of the rows: a tree can be larger than any text. */
export function* writeMarkdownPassthrough(rows: Iterable<MarkdownRow>): Generator<string> {
  const open: OpenBlock[] = [];
  let before: { readonly containers: readonly OpenBlock[]; readonly emptyItem?: OpenBlock } | undefined;
  let blankLines = 1;
  for (const row of rows) {
    const info = readMarkdownBlockInfo(row);
    open.length = Math.min(open.length, row.depth);
    const containers = [...open];
    const parent = open.at(-1);
    const prefix = choosePrefix(info.layout.prefix, parent?.inside ?? "");
    const block = { info, inside: prefix + prefixInside(info, parent?.info) };
    open.push(block);
    // The gap before a list or a quote is the one before its first text.
    blankLines = info.layout.blankLines ?? blankLines;
    if (WITHOUT_TEXT.has(info.blockType)) continue;

    const text = writeBlock(row.content, info);
    const lines = text.replace(/^.*$/gm, (line) => (line === "" ? prefix.trimEnd() : prefix + line));
    if (before?.emptyItem && containers.includes(before.emptyItem)) {
      // It begins in the line of the item's marker.
      yield ` ${lines.slice(before.emptyItem.inside.length)}`;
    } else if (before) {
      const shared = containers.findLast((container) => before?.containers.includes(container));
      const blankLine = `\n${shared?.inside.trimEnd() ?? ""}`;
      yield `${info.gapBefore ? blankLine.repeat(blankLines) : ""}\n${lines}`;
    } else {
      yield lines;
    }
    const isEmptyItem = info.blockType === "listItem" && !text.trim().includes(" ");
    blankLines = 1;
    before = { containers, ...(isEmptyItem && { emptyItem: block }) };
  }
  if (before) yield "\n";
}

/** The prefix of the source, unless the block lies elsewhere by now. */
function choosePrefix(written: string | undefined, usual: string): string {
  if (written === undefined || written.replace(/\s/g, "") !== usual.replace(/\s/g, "")) return usual;
  const extra = widthOf(written) - widthOf(usual.replace(/> $/, ">"));
  return extra >= 0 && extra < CODE_INDENTATION ? written : usual;
}

/** In columns: a tab goes on to the next fourth one. */
function widthOf(prefix: string): number {
  let width = 0;
  for (const character of prefix) width += character === "\t" ? 4 - (width % 4) : 1;
  return width;
}

function prefixInside(info: MarkdownBlockInfo, parent: MarkdownBlockInfo | undefined): string {
  switch (info.blockType) {
    case "blockquote":
      return "> ";
    case "listItem":
      return " ".repeat(markerOf(info).length);
    case "list":
      // A list that lies in another one without an item between them.
      return parent?.blockType === "list" ? " ".repeat(parent.ordered ? 3 : 2) : "";
    default:
      return "";
  }
}

function writeBlock(content: string, info: MarkdownBlockInfo): string {
  const text = content.replace(/(?<!\n)\n+$/, "");
  switch (info.blockType) {
    case "listItem":
      return writeItem(text, info);
    case "code":
      return IS_CODE.test(text) ? text : fenceCode(text, info.language);
    case "callout":
      return info.rawContent.replace(/(?<!\n)\n+$/, "") || writeCallout(text, info);
    case "thematicBreak":
      return info.layout.rule ?? (text || "---");
    default:
      return text;
  }
}

/** The stored text begins with a marker already, though its number may have changed since. */
function writeItem(content: string, info: MarkdownBlockInfo): string {
  const isCheckbox = info.markerType === "checkbox";
  const marker = isCheckbox ? `${markerOf(info)}${info.isChecked ? "[x]" : "[ ]"} ` : markerOf(info);
  const marked = content.replace(STORED_MARKER, "");
  const text = isCheckbox ? marked.replace(STORED_BOX, "") : marked;
  return text.trim() === "" ? marker.trimEnd() : marker + text;
}

function markerOf({ ordered, markerType, listOrder, start, layout }: MarkdownBlockInfo): string {
  if (layout.marker) return layout.marker;
  return ordered || markerType === "number" ? `${listOrder ?? start}. ` : "- ";
}

function writeCallout(text: string, { rawType, calloutType = "note", fold = "", title }: MarkdownBlockInfo) {
  const header = `> [!${rawType ?? calloutType}]${FOLD_SIGNS[fold] ?? ""}${title ? ` ${title}` : ""}`;
  const body = text.split("\n").map((line) => (line === "" ? ">" : `> ${line}`));
  return [header, ...body].join("\n");
}
