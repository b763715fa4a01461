import { shortenAddresses } from "../../../../../shared/reading/shorten-addresses.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { withReadableContent } from "../../../database/vault/readable-content.ts";
import { TABLE } from "../../../database/vault/schema/vault-indexes.ts";
import { beginningOf } from "../../../libs/beginning-of.ts";
import { loadTreeRows } from "../../data-grid/queries/document-rows.ts";
import type { ReadingScope } from "../../reading-scope/reading-scope.ts";
import { findHiddenBlocks } from "../../reading-scope/visible-blocks.ts";
import { selectTextsToRead } from "../documents/queries/select-texts-to-read.ts";
import { findAnswered } from "./find-answered.ts";
import { placeTexts } from "./place-texts.ts";
import { Transcript, type WrittenText } from "./transcript.ts";

const MOST_BLOCKS = 400;
const MAX_DEPTH = 100;

type Entry = WrittenText & { readonly _id: number };

interface EntryRoom {
  readonly reader: ReadingScope;
  readonly mostChars: number;
}

export interface EntryBeginning {
  readonly text: string;
  /** Whether there is more, for whoever tells it to a model. */
  readonly goesOn: boolean;
  /** From which of its blocks on, as `vault.getDocument` counts them. */
  readonly restAt: number;
}

/**
 * An entry as it is read from top to bottom: the block of a note or a conversation is only its title. `mostChars` limits
 * what stands below that, where nothing is told of what the reader may not know of.
 */
export function readBeginningOfEntry(
  db: QueryConnection,
  { _id: rootId, ...title }: Entry,
  { reader, mostChars }: EntryRoom,
): EntryBeginning {
  const transcript = new Transcript(reader);
  const beginning = transcript.write(title, {
    speakerAbove: placeTexts(db, [rootId], reader).get(rootId)?.speaker,
    answered: findAnswered(db, [{ ...title, _id: rootId }], reader).get(rootId),
  });
  // That holds all of its rows.
  if (title.metadata?.includes(TABLE)) return { text: beginning, goesOn: false, restAt: 1 };
  const walk = { rootId, maxDepth: MAX_DEPTH, isBounded: false };
  const { ids, continued, end, isWhole } = selectTextsToRead(db, walk, {
    limit: MOST_BLOCKS,
    offset: 0,
    mostChars,
  });
  const hidden = findHiddenBlocks(db.raw, reader, ids);
  // One more shows whether a text goes on.
  const mostCharacters = mostChars + 1;
  const rows = withReadableContent(db.raw, loadTreeRows(db, ids, rootId, mostCharacters), {
    mostCharacters,
    isMessageOpen: () => hidden.size === 0,
  });
  const places = placeTexts(db, continued, reader);
  const answered = findAnswered(db, rows, reader);
  let below = "";
  let restAt = end;
  for (const [position, row] of rows.entries()) {
    if (row._id === rootId || hidden.has(row._id) || typeof row.content !== "string") continue;
    const speakerAbove = places.get(row._id)?.speaker;
    const text = transcript.write(row, { speakerAbove, answered: answered.get(row._id) });
    below += `${below && "\n\n"}${text}`;
    if (below.length <= mostChars) continue;
    below = shortenAddresses(below);
    restAt = 0;
    if (below.length > mostChars) {
      // Where texts were left out that say the same as others, a few are read twice.
      restAt = position;
      break;
    }
  }
  const text = [beginning, beginningOf(below, mostChars)].filter(Boolean).join("\n\n");
  return { text, goesOn: restAt < end || !isWhole, restAt };
}
