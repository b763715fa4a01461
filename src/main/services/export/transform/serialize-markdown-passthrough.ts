import { fenceCode } from "../../../features/import-v2/shared/markdown/fence-code.ts";
import type { TreeRow } from "../working-database/rows.ts";
import { type MarkdownBlockInfo, readMarkdownBlockInfo } from "./markdown-block-info.ts";

type MarkdownRow = Pick<TreeRow, "content" | "metadata" | "depth">;

interface OpenBlock {
  readonly info: MarkdownBlockInfo;
  /** What stands before each line of what lies in it. */
  readonly prefix: string;
}

/** Only what lies in them has text. */
const WITHOUT_TEXT = new Set(["file", "list", "blockquote"]);
const FOLD_SIGNS: Readonly<Record<string, string>> = { open: "+", closed: "-" };
const STORED_MARKER = /^(?:[-*+]|\d{1,9}[.)])(?: |$)/;
const STORED_BOX = /^\[[ xX]\](?: |$)/;
const IS_CODE = /^(?:[`~]{3}| {4}|\t)/;

/** A note that was imported from Markdown, as it was. */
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
  for (const row of rows) {
    const info = readMarkdownBlockInfo(row);
    open.length = Math.min(open.length, row.depth);
    const containers = [...open];
    const block = { info, prefix: prefixInside(info, open.at(-1)?.info) };
    open.push(block);
    if (WITHOUT_TEXT.has(info.blockType)) continue;

    const text = writeBlock(row.content, info);
    const prefix = prefixOf(containers);
    const lines = text.replace(/^.*$/gm, (line) => (line === "" ? prefix.trimEnd() : prefix + line));
    if (before?.emptyItem && containers.includes(before.emptyItem)) {
      // It begins in the line of the item's marker.
      yield ` ${lines.slice(prefixOf([...before.containers, before.emptyItem]).length)}`;
    } else if (before) {
      const shared = containers.filter((container) => before?.containers.includes(container));
      yield `${info.gapBefore ? `\n${prefixOf(shared).trimEnd()}` : ""}\n${lines}`;
    } else {
      yield lines;
    }
    const isEmptyItem = info.blockType === "listItem" && !text.includes(" ");
    before = { containers, ...(isEmptyItem && { emptyItem: block }) };
  }
  if (before) yield "\n";
}

const prefixOf = (containers: readonly OpenBlock[]): string =>
  containers.map(({ prefix }) => prefix).join("");

function prefixInside(info: MarkdownBlockInfo, parent: MarkdownBlockInfo | undefined): string {
  switch (info.blockType) {
    case "blockquote":
      return "> ";
    case "listItem":
      return " ".repeat(markerOf(info).length + 1);
    case "list":
      // A list that lies in another one without an item between them.
      return parent?.blockType === "list" ? " ".repeat(parent.ordered ? 3 : 2) : "";
    default:
      return "";
  }
}

function writeBlock(content: string, info: MarkdownBlockInfo): string {
  const text = content.replace(/\n+$/, "");
  switch (info.blockType) {
    case "listItem":
      return writeItem(text, info);
    case "code":
      return IS_CODE.test(text) ? text : fenceCode(text, info.language);
    case "callout":
      return info.rawContent || writeCallout(text, info);
    case "thematicBreak":
      return text || "---";
    default:
      return text;
  }
}

/** The stored text begins with a marker already, though its number may have changed since. */
function writeItem(content: string, info: MarkdownBlockInfo): string {
  const text = content.replace(STORED_MARKER, "");
  if (info.markerType !== "checkbox") return `${markerOf(info)} ${text}`.trimEnd();
  return `${markerOf(info)} ${info.isChecked ? "[x]" : "[ ]"} ${text.replace(STORED_BOX, "")}`.trimEnd();
}

function markerOf({ ordered, markerType, listOrder, start }: MarkdownBlockInfo): string {
  return ordered || markerType === "number" ? `${listOrder ?? start}.` : "-";
}

function writeCallout(text: string, { rawType, calloutType = "note", fold = "", title }: MarkdownBlockInfo) {
  const header = `> [!${rawType ?? calloutType}]${FOLD_SIGNS[fold] ?? ""}${title ? ` ${title}` : ""}`;
  const body = text.split("\n").map((line) => (line === "" ? ">" : `> ${line}`));
  return [header, ...body].join("\n");
}
