import { isRecord, type PlainRecord, parseRecord } from "../../../libs/parse-record.ts";
import type { PropertyChange } from "../framework/property-change.ts";
import type { WriteBlockRow } from "../framework/write-block-row.ts";
import { UNNOTICED_FACTS, UNNOTICED_FACTS_OF } from "./unnoticed-facts.ts";

/** A block that an update changes, as far as it matters for whether people hear of it. */
export type ChangedBlock = Pick<WriteBlockRow, "changes" | "is_boundary" | "is_entry">;

type IsUnnoticed = (place: string) => boolean;

/** Its name in the source, its dates and its place among its neighbours. */
const UNNOTICED_PROPERTIES: readonly string[] = [
  ...["source_uid", "ctime", "mtime", "additional_dates", "sequence"],
];

const isUnnoticed = matchPlaces(UNNOTICED_FACTS);
const isUnnoticedOf: ReadonlyMap<unknown, IsUnnoticed> = new Map(
  Array.from(UNNOTICED_FACTS_OF, ([subtype, places]) => [subtype, matchPlaces(places)]),
);

/**
 * Whether somebody who reads the block would notice that it has changed. All changes are stored, but results, history and
 * notices tell of these alone.
 */
export function isNoticeable({ changes, is_boundary, is_entry }: ChangedBlock): boolean {
  // A text has another name when what it belongs to was moved or renamed, or when texts around it are others.
  const isRenamedText = changes[0]?.property === "source_uid" && !is_boundary && !is_entry;
  if (isRenamedText) return changes.some(({ property }) => property === "content");
  // A block that is only parsed anew may name none.
  return changes.length === 0 || changes.some(isNoticeableChange);
}

function isNoticeableChange({ property, oldValue, newValue }: PropertyChange): boolean {
  if (UNNOTICED_PROPERTIES.includes(property)) return false;
  if (property === "metadata") return isOtherRecord(oldValue, newValue, "");
  // Of a paragraph of Apple Notes it also says where that stands.
  const isParagraph = property === "content" && String(newValue).startsWith('{"text":');
  return !isParagraph || isOtherRecord(oldValue, newValue, "content");
}

function isOtherRecord(oldValue: unknown, newValue: unknown, place: string): boolean {
  const [old, fresh] = [parseRecord(String(oldValue)), parseRecord(String(newValue))];
  const subtype = isRecord(fresh?.entity) ? fresh.entity.subtype : undefined;
  const isUnnoticedHere = isUnnoticedOf.get(subtype);
  return isOther(old, fresh, place, (each) => isUnnoticed(each) || isUnnoticedHere?.(each) === true);
}

function isOther(old: unknown, fresh: unknown, place: string, isPassedOver: IsUnnoticed): boolean {
  if (old === fresh || isPassedOver(place)) return false;
  const areLists = Array.isArray(old) && Array.isArray(fresh) && old.length === fresh.length;
  // A record that is missing tells as much as an empty one.
  const records = areLists ? [old, fresh] : [old ?? {}, fresh ?? {}].filter(isRecord);
  const [before, after] = records as PlainRecord[];
  if (!before || !after) return true;
  return Object.keys({ ...before, ...after }).some((name) => {
    const inner = areLists ? "*" : name;
    return isOther(before[name], after[name], place ? `${place}.${inner}` : inner, isPassedOver);
  });
}

function matchPlaces(places: readonly string[]): IsUnnoticed {
  const [exact, deep] = [new Set<string>(), [] as string[][]];
  for (const place of places) {
    if (place.includes(".**.")) deep.push(place.split("**"));
    else exact.add(place);
  }
  return (place) =>
    exact.has(place) || deep.some(([start, end]) => place.startsWith(start!) && place.endsWith(end!));
}
