import { DocumentIpcChannel } from "../../../../shared/channels/data-grid.ts";
import { readText } from "../../../../shared/reading/read-text.ts";
import { writeText } from "../../../../shared/reading/write-text.ts";
import { ask } from "../bridge/ask.ts";
import { takeExcerpt } from "./excerpt.ts";
import { type Hit, textOf } from "./hits.ts";
import { searchByMeaning } from "./search-by-meaning.ts";
import { findPage, type HitPage, type Page, type Search } from "./search-vault.ts";

/** What a text says, it says early. Models on this computer read no more than some pages. */
const READ_CHARS = 2000;
const READ_BLOCKS = 40;
const LIMIT = 60;
/** Short words are in nearly every text, and don’t tell one from another. */
const TELLING_LENGTH = 5;
const MOST_WORDS = 5;

/** Finds what is close to a text of the vault: in meaning, or where that can't be told, by its longest words. */
export async function searchNear(
  database: string,
  search: Search & { readonly near: number },
  { view, signal }: Pick<Page, "view" | "signal">,
): Promise<HitPage> {
  const { blocks } = await ask(DocumentIpcChannel.GET_DOCUMENT, {
    database,
    rootId: String(search.near),
    limit: READ_BLOCKS,
    maxTextLength: READ_CHARS,
  });
  signal.throwIfAborted();
  // A message repeats its paragraphs, which are blocks as well.
  const texts = blocks.map((block) => writeText(readText(block), { isLine: true })).filter(Boolean);
  const parts = texts.filter((text, index) => !texts.slice(0, index).some((above) => above.includes(text)));
  const text = parts.join("\n").slice(0, READ_CHARS);
  const subject = textOf(takeExcerpt(parts[0] ?? "", ""));
  if (!text) return { hits: [], totalCount: 0, notes: [], subject };

  const own = new Set(blocks.map(({ _id }) => _id));
  const { datastore, id_path: path } = blocks[0]!;
  const above = new Set<string>(JSON.parse(path));
  const isOther = ({ _id, datastoreId, sourceUid }: Pick<Hit, "_id" | "datastoreId" | "sourceUid">) =>
    !own.has(_id) && !(datastoreId === datastore && above.has(sourceUid));
  const { hits, lack } = await searchByMeaning(database, {
    ...search,
    text,
    view,
    signal,
    isByMeaningAlone: true,
    isWanted: isOther,
  });
  if (!lack) return { hits: hits.map(withoutReason), totalCount: hits.length, notes: [], subject };
  const words = { ...search, text: joinLongestWords(text), isNewestFirst: false };
  const byWord = await findPage(database, words, { view, limit: LIMIT, from: { offset: 0 }, signal });
  const others = byWord.hits.filter(isOther);
  return { hits: others, totalCount: others.length, notes: [], subject, lack };
}

/** Asks for whatever has some of them: all words are only in the text itself. */
function joinLongestWords(text: string): string {
  const words = [...new Set(text.match(/[\p{L}\p{M}\p{N}]+/gu))];
  const telling = words.filter(({ length }) => length >= TELLING_LENGTH);
  return (telling.length > 0 ? telling : words)
    .toSorted((one, other) => other.length - one.length)
    .slice(0, MOST_WORDS)
    .map((word) => `"${word}"`)
    .join(" OR ");
}

/** It is the same for all of them. */
const withoutReason = ({ isClose: _, ...hit }: Hit): Hit => hit;
