import type { QueryConnection } from "../../database/connection/query-connection.ts";
import { withReadableContent } from "../../database/vault/schema/readable-text.ts";
import { loadTreeRows } from "../data-grid/queries/document-rows.ts";
import { selectTextsToRead } from "./documents/queries/select-texts-to-read.ts";
import { readSpeaker } from "./read-speaker.ts";
import { findBlocksWithin, findHiddenDatastores, type ReadingScope } from "./visible-datastores.ts";

const MOST_BLOCKS = 400;
const MAX_DEPTH = 100;

/**
 * The text below a block, as it is read from top to bottom: the block of a note or a conversation is only its title. Where
 * people take turns, it says who speaks. What the reader may not know of isn't there.
 */
export function readBelow(
  db: QueryConnection,
  { _id: rootId, content: title }: { readonly _id: number; readonly content: string | null },
  { reader, mostChars }: { readonly reader: ReadingScope; readonly mostChars: number },
): string {
  const walk = { rootId, maxDepth: MAX_DEPTH, isBounded: false };
  const { ids, isWhole } = selectTextsToRead(db, walk, { limit: MOST_BLOCKS, offset: 0, mostChars });
  const hidden = findBlocksWithin(db.raw, findHiddenDatastores(db.raw, reader), ids);
  const rows = withReadableContent(db.raw, loadTreeRows(db, ids, rootId, mostChars), mostChars);
  let text = "";
  let before = title;
  let speaker: string | undefined;
  for (const { _id, content, metadata } of rows) {
    // A message repeats its first paragraph.
    if (_id === rootId || hidden.has(_id) || typeof content !== "string" || content === before) continue;
    before = content;
    const next = readSpeaker(metadata);
    text += `${text && "\n\n"}${next && next !== speaker ? `${next}: ` : ""}${content}`;
    speaker = next ?? speaker;
    if (text.length > mostChars) break;
  }
  if (text.length <= mostChars && isWhole) return text;
  return `${text.slice(0, mostChars).toWellFormed()}\n\n[This is only the beginning. All of it can be read as the document with the id ${rootId}.]`;
}
