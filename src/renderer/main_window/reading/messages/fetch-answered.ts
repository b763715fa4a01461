import { BlockStackIpcChannel } from "../../../../../shared/channels/data-grid.ts";
import { writtenTextOf } from "../../../../../shared/reading/title-of.ts";
import { ask } from "../../bridge/ask.ts";
import type { DocumentRow } from "../document/document-row.ts";

const MOST_AT_ONCE = 500;

/** What the messages among these rows answer, by the names that it has in its source. Mostly it is one of them. */
export async function fetchAnswered(
  database: string,
  rows: readonly DocumentRow[],
  signal: AbortSignal,
): Promise<ReadonlyMap<string, string>> {
  const texts = new Map(rows.map(({ uid, source }) => [uid, source]));
  const answered = new Set(rows.flatMap(({ speaker }) => speaker?.answers || []));
  const uids = [...answered].filter((uid) => !texts.has(uid));
  for (let start = 0; start < uids.length; start += MOST_AT_ONCE) {
    signal.throwIfAborted();
    const ids = uids.slice(start, start + MOST_AT_ONCE);
    const { data } = await ask(BlockStackIpcChannel.GET_BLOCKS_BY_IDS, { database, ids });
    for (const block of data) texts.set(block.sourceUid, writtenTextOf(block));
  }
  return texts;
}
