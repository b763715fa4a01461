import type { LoadedRows } from "./arrange-rows.ts";
import { findBlocks } from "./find-in-document.ts";

export interface OutlineEntry {
  readonly id: number;
  readonly key: string;
  readonly title: string;
  readonly level: number;
}

/** In a shorter document one sees as much by scrolling. */
const LONG_ROWS = 60;
const MOST_PAGES = 10;

/** What to look for in the stored notes of a block. */
const QUESTION = '"entity":{"type":"Turn","subtype":"user"';
const HEADING = '"blockType":"heading"';

export type OutlineKind = "questions" | "headings";

/** A long conversation with an assistant is found one's way in by one's own questions. */
export function outlineKindOf(rows: LoadedRows): OutlineKind | null {
  if (rows.length < LONG_ROWS) return null;
  if (rows.some((row) => row?.speaker?.side === "assistant")) return "questions";
  return rows.some((row) => row?.textType === "heading") ? "headings" : null;
}

export async function readOutline(
  database: string,
  rootId: number,
  kind: OutlineKind,
): Promise<OutlineEntry[]> {
  const value = kind === "questions" ? QUESTION : HEADING;
  const filter = { field: "metadata", operator: "contains", value };
  const { blocks } = await findBlocks(database, rootId, filter, { pages: MOST_PAGES });
  return blocks
    .filter(({ block: { metadata } }) => kind === "headings" || isSaidByUser(metadata))
    .map(({ id, key, block }) => ({
      id,
      key,
      title: titleOf(block.metadata) ?? block.content.replace(/^#+\s*/, ""),
      level: kind === "headings" ? Number(block.metadata.depth) || 1 : 1,
    }));
}

/** Of a heading that was written as HTML. */
function titleOf({ original, entity }: Readonly<Record<string, unknown>>): string | undefined {
  const { htmlTag } = (original ?? {}) as { readonly htmlTag?: string };
  const { properties } = (entity ?? {}) as { readonly properties?: { readonly title?: string } };
  return htmlTag === undefined ? undefined : properties?.title;
}

/** The instructions that go before a conversation count as the user's turns too. */
function isSaidByUser({ shape }: Readonly<Record<string, unknown>>): boolean {
  return Array.isArray(shape) && shape[3] === "user";
}
