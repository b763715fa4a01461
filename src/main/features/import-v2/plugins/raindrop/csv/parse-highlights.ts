import { isRecord, type PlainRecord } from "../../../../../../../shared/values.ts";
import type { RaindropHighlight } from "../blocks/raindrop-bookmark.ts";

/** The cell holds JSON, or one highlight a line. Undefined when there is none in it. */
export function parseHighlights(cell: string): readonly RaindropHighlight[] | undefined {
  const text = cell.trim();
  if (text === "") return undefined;
  const highlights = parseJsonHighlights(text) ?? parseTextHighlights(text);
  return highlights.length > 0 ? highlights : undefined;
}

function parseJsonHighlights(text: string): RaindropHighlight[] | undefined {
  let value: unknown;
  try {
    value = JSON.parse(text);
  } catch {
    return undefined;
  }
  const entries: readonly unknown[] = Array.isArray(value) ? value : [value];
  return entries.map(normalizeHighlightEntry).filter((highlight) => highlight !== undefined);
}

const parseTextHighlights = (text: string): RaindropHighlight[] =>
  text
    .split(/\n{2,}|\r?\n/)
    .map((line, index) => ({ id: idOf(index), text: line.trim() }))
    .filter((highlight) => highlight.text !== "");

export function normalizeHighlightEntry(value: unknown, index: number): RaindropHighlight | undefined {
  if (typeof value === "string") return normalizeHighlightEntry({ text: value }, index);
  if (!isRecord(value)) return undefined;
  const text = (textOf(value, "text") ?? textOf(value, "content"))?.trim();
  if (!text) return undefined;
  const { tags } = value;
  return {
    id: String([value._id, value.id].find(isName) ?? idOf(index)),
    text,
    note: textOf(value, "note"),
    color: textOf(value, "color"),
    created: textOf(value, "created"),
    tags: Array.isArray(tags) ? tags.filter((tag) => typeof tag === "string") : undefined,
  };
}

const isName = (id: unknown): boolean => typeof id === "number" || (typeof id === "string" && id !== "");

/** Such highlights are known by their place alone. */
const idOf = (index: number): string => `csv-${index + 1}`;

function textOf(entry: PlainRecord, field: string): string | undefined {
  const value = entry[field];
  return typeof value === "string" ? value : undefined;
}
