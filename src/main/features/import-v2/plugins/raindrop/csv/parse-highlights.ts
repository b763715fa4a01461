import { isRecord, type PlainRecord } from "../../../../../../../shared/values.ts";
import type { RaindropHighlight } from "../blocks/raindrop-bookmark.ts";

/** Before a highlight and the note on it, where the backup tells them apart. */
const LABEL = /^(Highlight|Note):(.*)$/;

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

function parseTextHighlights(text: string): RaindropHighlight[] {
  const lines = text.split(/\n{2,}|\r?\n/).map((line, index) => ({ id: idOf(index), text: line.trim() }));
  const highlights = text.startsWith("Highlight:") ? joinLabelled(lines) : lines;
  return highlights.filter((highlight) => highlight.text !== "");
}

/** What bears no label belongs to what stands before it. */
function joinLabelled(lines: readonly RaindropHighlight[]): RaindropHighlight[] {
  const highlights: { id: string; text: string; note?: string }[] = [];
  for (const { id, text } of lines) {
    const [, label, labelled = ""] = LABEL.exec(text) ?? [];
    const current = highlights.at(-1);
    if (!current || label === "Highlight") highlights.push({ id, text: labelled.trim() });
    else if (label || current.note !== undefined)
      current.note = addLine(current.note, label ? labelled : text);
    else current.text = addLine(current.text, text);
  }
  return highlights;
}

const addLine = (text = "", line: string): string => `${text}\n${line.trim()}`.trim();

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
