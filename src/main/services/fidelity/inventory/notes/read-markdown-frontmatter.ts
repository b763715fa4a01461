import { readDateText } from "../read-date-text.ts";
import type { SourceTimestamps } from "../source-inventory.ts";

export interface MarkdownFrontmatter {
  readonly hasFrontmatter: boolean;
  readonly body: string;
  readonly tags: readonly string[];
  readonly timestamps: SourceTimestamps;
}

const OPENING = /^---\r?\n/;
const CLOSING = /\n---[ \t]*(?:\r?\n|$)/g;
const AFTER_DASHES = 4;

/** Splits off the properties at the top of a note, and reads its tags and times from them. */
export function readMarkdownFrontmatter(text: string): MarkdownFrontmatter {
  const closing = OPENING.test(text) ? findClosing(text) : undefined;
  if (!closing) return { hasFrontmatter: false, body: text, tags: [], timestamps: {} };
  const properties = text.slice(AFTER_DASHES, closing.start);
  const created = readDate(properties, /^(?:date|created):\s*(.+)/m);
  const modified = readDate(properties, /^modified:\s*(.+)/m);
  return {
    hasFrontmatter: true,
    body: text.slice(closing.end),
    tags: readTags(properties),
    timestamps: { ...(created !== undefined && { created }), ...(modified !== undefined && { modified }) },
  };
}

function findClosing(text: string): { start: number; end: number } | undefined {
  // The line end of the opening dashes may also be the one before the closing ones.
  CLOSING.lastIndex = text.indexOf("\n");
  const match = CLOSING.exec(text);
  return match ? { start: match.index, end: CLOSING.lastIndex } : undefined;
}

function readTags(properties: string): string[] {
  const lines = properties.split(/\r?\n/);
  const first = lines.findIndex((line) => line.startsWith("tags:"));
  if (first === -1) return [];
  const value = lines[first]!.slice("tags:".length).trim();
  const items = value === "" ? readListBelow(lines.slice(first + 1)) : withoutBrackets(value).split(",");
  return items.map(withoutQuotes).filter((tag) => tag !== "");
}

function readListBelow(lines: readonly string[]): string[] {
  const items: string[] = [];
  for (const line of lines) {
    const item = line.trimStart();
    if (!item.startsWith("-")) break;
    items.push(item.slice(1));
  }
  return items;
}

function withoutBrackets(value: string): string {
  if (!value.startsWith("[")) return value;
  const end = value.lastIndexOf("]");
  return value.slice(1, end === -1 ? undefined : end);
}

const withoutQuotes = (text: string): string => text.trim().replace(/^["']|["']$/g, "");

function readDate(properties: string, pattern: RegExp): number | undefined {
  const value = pattern.exec(properties)?.[1];
  return value === undefined ? undefined : readDateText(withoutQuotes(value));
}
