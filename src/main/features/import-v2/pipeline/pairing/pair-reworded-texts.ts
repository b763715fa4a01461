import type { TempDatabase } from "../../framework/temp-database.ts";
import { withTextsOf } from "./find-unmatched-blocks.ts";
import { isUnpaired, NEW, OLD, type Side } from "./sides.ts";

const HALF = 0.5;
/** So many new texts may have come before one that was reworded. */
const MAX_INSERTED = 20;

// What both states have is called by the new one.
const listTexts = (side: Side) => `
  ${withTextsOf(side, `SELECT ${side === OLD ? "old_uid" : "new_uid"} AS uid FROM entry_pair WHERE is_document`)}
  SELECT own.id, new_uid AS entry, own.source_uid AS uid, iif(open.id IS NULL, NULL, own.content) AS content,
    coalesce((SELECT new.source_uid FROM pair CROSS JOIN new_state AS new ON new.id = new_id
      WHERE ${side.paired} = own.id), own.source_uid) AS name
  FROM part CROSS JOIN ${side.blocks} AS own USING (id)
  CROSS JOIN entry_pair ON ${side === OLD ? "old_uid" : "new_uid"} = part.entry
  LEFT JOIN (SELECT id FROM ${side.unmatched} WHERE ${isUnpaired(side)}) AS open ON open.id = own.id
  ORDER BY entry, part.place, own.id`;

interface Text {
  readonly id: number;
  readonly entry: string;
  readonly uid: string;
  /** Only of those that have no counterpart yet. */
  readonly content: string | null;
  readonly name: string;
}

/** Within a document, a text was reworded if a new one stands at its place that shares half of its words. */
export function pairRewordedTexts(tempDb: TempDatabase): void {
  const now = groupByPlace(tempDb.all<Text>(listTexts(NEW)));
  for (const [place, gone] of groupByPlace(tempDb.all<Text>(listTexts(OLD)))) {
    let left = now.get(place) ?? [];
    for (const text of gone) {
      const words = wordsOf(text);
      const found = left.slice(0, MAX_INSERTED).findIndex((other) => shareHalf(words, wordsOf(other)));
      if (found === -1) continue;
      const { id, uid } = left[found]!;
      left = left.slice(found + 1);
      if (uid !== text.uid) tempDb.run("INSERT OR IGNORE INTO pair VALUES (?, ?)", text.id, id);
    }
  }
}

/** Those without a counterpart, by the nearest text before them that has one. */
function groupByPlace(texts: readonly Text[]): ReadonlyMap<string, readonly Text[]> {
  const groups = new Map<string, Text[]>();
  let entry: string | undefined;
  let place = "";
  for (const text of texts) {
    if (text.entry !== entry) place = JSON.stringify([text.entry]);
    entry = text.entry;
    if (text.content === null) place = JSON.stringify([text.entry, text.name]);
    else groups.set(place, [...(groups.get(place) ?? []), text]);
  }
  return groups;
}

const wordsOf = ({ content }: Text): ReadonlySet<string> =>
  new Set(Array.from(content!.toLowerCase().matchAll(/[\p{L}\p{M}\p{N}]+/gu), ([word]) => word));

const shareHalf = (one: ReadonlySet<string>, other: ReadonlySet<string>): boolean =>
  one.size > 0 && [...one].filter((word) => other.has(word)).length >= Math.max(one.size, other.size) * HALF;
