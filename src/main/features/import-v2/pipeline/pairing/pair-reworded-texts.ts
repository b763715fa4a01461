import type { TempDatabase } from "../../framework/temp-database.ts";
import { withTextsOf } from "./find-unmatched-blocks.ts";
import { isUnpaired, NEW, OLD, type Side } from "./sides.ts";

const HALF = 0.5;
/** So many new texts may have come before one that was reworded. */
const MAX_INSERTED = 20;

// What both states have is called by the new one.
const listTexts = (side: Side) => `
  ${withTextsOf(side, "SELECT ? AS uid")}
  SELECT own.id, own.source_uid AS uid,
    iif(own.id IN (SELECT id FROM ${side.unmatched}) AND own.${isUnpaired(side)},
      coalesce(iif(json_valid(own.metadata), own.metadata ->> '$.rawContent', NULL), own.content), NULL) AS content,
    coalesce((SELECT new.source_uid FROM pair CROSS JOIN new_state AS new ON new.id = new_id
      WHERE ${side.paired} = own.id), own.source_uid) AS name
  FROM part CROSS JOIN ${side.blocks} AS own USING (id) ORDER BY part.place, own.id`;
const TEXTS_BEFORE = listTexts(OLD);
const TEXTS_NOW = listTexts(NEW);

interface Text {
  readonly id: number;
  readonly uid: string;
  /** Only of those that have no counterpart yet. */
  readonly content: string | null;
  readonly name: string;
}

/**
 * Within a document, a text was reworded if a new one stands at its place that shares half of its words. Most have kept their
 * names.
 */
export function pairRewordedTexts(tempDb: TempDatabase): void {
  const documents = "SELECT old_uid AS oldUid, new_uid AS newUid FROM entry_pair WHERE is_document";
  tempDb.transactionSync(() => {
    for (const { oldUid, newUid } of tempDb.all<{ oldUid: string; newUid: string }>(documents)) {
      pairTextsOf(tempDb, tempDb.all<Text>(TEXTS_BEFORE, oldUid), tempDb.all<Text>(TEXTS_NOW, newUid));
    }
  });
}

function pairTextsOf(tempDb: TempDatabase, before: readonly Text[], now: readonly Text[]): void {
  const kept = findNamesakes(before, now);
  const groups = groupByPlace(now, kept);
  for (const [place, gone] of groupByPlace(before, kept)) {
    let left = groups.get(place) ?? [];
    for (const text of gone) {
      const found = left.slice(0, MAX_INSERTED).findIndex((other) => shareHalf(text, other));
      if (found === -1) continue;
      tempDb.run("INSERT OR IGNORE INTO pair VALUES (?, ?)", text.id, left[found]!.id);
      left = left.slice(found + 1);
    }
  }
}

function findNamesakes(before: readonly Text[], now: readonly Text[]): ReadonlySet<string> {
  const texts = new Map(before.flatMap((text) => (text.content === null ? [] : [[text.uid, text]])));
  const namesakes = now.filter((text) => {
    const earlier = text.content === null ? undefined : texts.get(text.uid);
    return earlier !== undefined && shareHalf(earlier, text);
  });
  return new Set(namesakes.map(({ uid }) => uid));
}

/** Those without a counterpart, by the nearest text before them that has one. */
function groupByPlace(
  texts: readonly Text[],
  kept: ReadonlySet<string>,
): ReadonlyMap<string, readonly Text[]> {
  const groups = new Map<string, Text[]>();
  let place = "";
  for (const text of texts) {
    if (text.content === null || kept.has(text.uid)) place = text.name;
    else if (groups.has(place)) groups.get(place)!.push(text);
    else groups.set(place, [text]);
  }
  return groups;
}

/** Of a text that was misread, only the letters of ASCII can be compared. */
function shareHalf({ content: before }: Text, { content: now }: Text): boolean {
  const word = before!.includes("\uFFFD") ? /[a-z\d]+/g : /[\p{L}\p{M}\p{N}]+/gu;
  const one = new Set(before!.toLowerCase().match(word));
  const other = new Set(now!.toLowerCase().match(word));
  const shared = [...one].filter((each) => other.has(each)).length;
  return one.size > 0 && shared >= Math.max(one.size, other.size) * HALF;
}
