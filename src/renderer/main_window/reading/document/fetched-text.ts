import { DocumentIpcChannel } from "../../../../../shared/channels/data-grid.ts";
import type { GetDocumentRequest } from "../../../../../shared/data-grid/data-grid-requests.ts";
import type { TreeRow } from "../../../../../shared/data-grid/document-page.ts";
import type { AnnotatedText } from "../../../../../shared/reading/annotated-text.ts";
import { ask } from "../../bridge/ask.ts";
import { type DocumentRow, toDocumentRow } from "./document-row.ts";

/** What a tool brought is rarely read; a whole book in one block would stop the window. */
export const FIRST_CHARS = { aside: 1500, text: 30_000 };
/** A block may hold a whole log. What is shown at first needs no second question. */
export const MOST_FETCHED_CHARS = 40_000;

/** Of the texts of which only the beginning was fetched. */
const lengths = new WeakMap<DocumentRow, number>();

export function toFetchedRow(block: TreeRow): DocumentRow {
  const row = toDocumentRow(block);
  if (block.text_length) lengths.set(row, block.text_length);
  return row;
}

/** The same row with something about it changed. */
export function changeRow(row: DocumentRow, change: Partial<DocumentRow>): DocumentRow {
  const changed = { ...row, ...change };
  if (lengths.has(row)) lengths.set(changed, lengths.get(row)!);
  return changed;
}

export const lengthOf = (row: DocumentRow): number => lengths.get(row) ?? row.content.text.length;

/** As far as both were fetched. */
export const hasSameText = (one: DocumentRow, other: DocumentRow): boolean =>
  one === other || (lengthOf(one) === lengthOf(other) && one.source === other.source);

/** Only its beginning is shown at first. */
export const isLong = (row: DocumentRow): boolean =>
  isLongerThan(row, FIRST_CHARS[row.aside ? "aside" : "text"]);

/** Nobody wants to ask for a few words more. */
export const isLongerThan = (row: DocumentRow, limit: number): boolean => lengthOf(row) > limit * 1.2;

/** At least so much of a text, if it is that long. */
export async function fetchText(vaultId: string, row: DocumentRow, length: number): Promise<AnnotatedText> {
  if (row.content.text.length >= Math.min(length, lengthOf(row))) return row.content;
  const request: GetDocumentRequest = {
    database: vaultId,
    rootId: String(row.id),
    limit: 1,
    maxTextLength: length,
  };
  const { blocks } = await ask(DocumentIpcChannel.GET_DOCUMENT, request);
  return blocks[0] ? toDocumentRow(blocks[0]).content : row.content;
}
