/*
 * Turns the metadata column of a tree row, stored as text, into a typed record with a usable value
 * for each required field. Values of the wrong type are dropped or replaced by a default, so
 * callers need no type checks of their own.
 */
import { isRecord, parseRecord } from "../../../../../shared/values.ts";
import type { MarkdownLayout } from "../../../features/import-v2/shared/markdown/note-layout.ts";
import type { TreeRow } from "../working-database/rows.ts";

/**
 * A blockType outside this set is read as "paragraph", as is a missing one.
 */
const BLOCK_TYPES = new Set([
  "file",
  "frontmatter",
  "heading",
  "paragraph",
  "listItem",
  "callout",
  "code",
  "table",
  "thematicBreak",
  "html",
  "list",
  "blockquote",
]);

/** What the import has noted of a piece of Markdown. */
export interface MarkdownBlockInfo {
  readonly blockType: string;
  readonly ordered: boolean;
  /**
   * Null where no number is noted, whereas `start` falls back to 1.
   */
  readonly listOrder: number | null;
  readonly start: number;
  readonly markerType?: string;
  readonly isChecked: boolean;
  readonly calloutType?: string;
  readonly rawType?: string;
  readonly title?: string;
  readonly fold?: string;
  /** Whether a blank line stands before it. */
  readonly gapBefore: boolean;
  readonly language: string;
  readonly rawContent: string;
  readonly layout: MarkdownLayout;
}

export function readMarkdownBlockInfo(row: Pick<TreeRow, "metadata">): MarkdownBlockInfo {
  const metadata = parseRecord(row.metadata) ?? {};
  const text = (name: string) => {
    const value = metadata[name];
    return typeof value === "string" ? value : undefined;
  };
  const number = (name: string) => {
    const value = metadata[name];
    return typeof value === "number" ? value : undefined;
  };
  const blockType = text("blockType") ?? "";
  // Flags count only as a literal true, so the string "true" leaves `isChecked` false. `gapBefore`
  // works the other way: it is true unless stored as false, and `spreadBefore` overrides even
  // that.
  return {
    blockType: BLOCK_TYPES.has(blockType) ? blockType : "paragraph",
    ordered: metadata.ordered === true,
    listOrder: number("listOrder") ?? null,
    start: number("start") ?? 1,
    markerType: text("markerType"),
    isChecked: metadata.isChecked === true,
    calloutType: text("calloutType"),
    rawType: text("rawType"),
    title: text("title"),
    fold: text("fold"),
    gapBefore: metadata.gapBefore !== false || metadata.spreadBefore === true,
    language: text("language") ?? "",
    rawContent: text("rawContent") ?? "",
    layout: isRecord(metadata.layout) ? metadata.layout : {},
  };
}
