import { isRecord, type PlainRecord, parseRecord } from "../../../../../shared/values.ts";
import type { BlockMetadata } from "../framework/block-metadata.ts";
import type { PropertyChange } from "../framework/property-change.ts";
import type { WriteBlockRow } from "../framework/write-block-row.ts";
import { componentEntitiesOf } from "../parsing/component-entity.ts";
import { fileNameIn, respell } from "../pipeline/pairing/names.ts";
import { kindsOf, UNNOTICED_FACTS, UNNOTICED_FACTS_OF } from "./unnoticed-facts.ts";
import { withoutRoamFormat } from "./without-roam-format.ts";

/** A block that an update changes, as far as it matters for whether people hear of it. */
export type ChangedBlock = Pick<WriteBlockRow, "changes" | "is_boundary" | "is_entry">;

type IsUnnoticed = (place: string) => boolean;
type IsPassedOver = (place: string, old: unknown, fresh: unknown) => boolean;

/** Its name in the source, its dates and its place among its neighbours. */
const UNNOTICED_PROPERTIES: readonly string[] = [
  "source_uid",
  "ctime",
  "mtime",
  "additional_dates",
  "sequence",
];

const HOUR_MS = 60 * 60 * 1000;
const DAY_MS = 24 * HOUR_MS;
/** No clock is farther from that of Greenwich. */
const FARTHEST_ZONE_MS = 14 * HOUR_MS;

const TIMES = /\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}Z/g;

const STORED_FILE = /(res:\/\/[0-9a-f]{64})\.[\w-]+/g;

const TITLES: readonly string[] = ["content", "entity.properties.title"];

const isUnnoticed = matchPlaces(UNNOTICED_FACTS);
const isUnnoticedIn: ReadonlyMap<string, IsUnnoticed> = new Map(
  Array.from(UNNOTICED_FACTS_OF, ([kind, places]) => [kind, matchPlaces(places)]),
);

/**
 * Whether somebody who reads the block would notice that it has changed. All changes are stored, but results, history and
 * notices tell of these alone.
 */
export function isNoticeable(block: ChangedBlock): boolean {
  // A block that is only parsed anew has none.
  return block.changes.length === 0 || !listNoticeable(block).next().done;
}

/** Those of its changes that a reader would notice. */
export function* listNoticeable({ changes, is_boundary, is_entry }: ChangedBlock): Generator<PropertyChange> {
  // A text has another name when what it belongs to was moved or renamed, or when texts around it are others.
  const isRenamedText = changes[0]?.property === "source_uid" && !is_boundary && !is_entry;
  const suspects = changes.filter(({ property }) =>
    isRenamedText ? property === "content" : !UNNOTICED_PROPERTIES.includes(property),
  );
  if (suspects.length === 0) return;
  const { oldValue, newValue } = changes.find(({ property }) => property === "metadata") ?? {};
  const metadata = readMetadata(newValue);
  const isPassedOver = findPassedOver(changes, metadata, holdsDays(newValue));
  for (const change of suspects) {
    const isNoticed =
      change.property === "metadata"
        ? isOther(readMetadata(oldValue), metadata, "", isPassedOver)
        : isNoticeableChange(change, isPassedOver);
    if (isNoticed) yield change;
  }
}

const readRecord = (json: unknown) => parseRecord(typeof json === "string" ? json : undefined);

/** What an importer notes beside a text of the links in it says nothing that the text doesn't say. */
function readMetadata(json: unknown): BlockMetadata | undefined {
  const metadata = withoutRoamFormat(readRecord(json));
  const entities = componentEntitiesOf(metadata);
  const others = entities.filter(
    ({ entity_subtype, entity_properties }) =>
      entity_subtype !== "markdown-note" && !(entity_properties?.asset_uri && entity_properties.target_uid),
  );
  if (others.length === entities.length) return metadata;
  return { ...metadata, component_entities: others.length > 0 ? others : undefined };
}

/** Some documents have their path as title. Whether they lie in another folder is told apart from it. */
function isTitledByFolder([naming, ...changes]: ChangedBlock["changes"]): boolean {
  const title = changes.find(({ property }) => property === "content");
  if (naming?.property !== "source_uid" || !title) return false;
  const before = String(naming.oldValue);
  const now = String(naming.newValue);
  const isPath =
    respell(before).endsWith(String(title.oldValue)) && respell(now).endsWith(String(title.newValue));
  return isPath && fileNameIn(before) === fileNameIn(now);
}

/** Of an event, which may also be a day on single dates alone. */
const holdsDays = (metadata: unknown): boolean =>
  /"datetype":"date"|"is_all_day":true/.test(String(metadata));

/**
 * Days were once stored as they began where the computer was, and are as they begin in Greenwich now. They may stand in
 * a text.
 */
function areSameDays(old: unknown, fresh: unknown): boolean {
  if (typeof old !== "string" || typeof fresh !== "string") return false;
  if (old.replace(TIMES, "") !== fresh.replace(TIMES, "")) return false;
  const [before, after] = [old, fresh].map((text) => Array.from(text.match(TIMES) ?? [], Date.parse));
  return before!.every((time, index) => isSameDay(time, after![index]!));
}

const isSameDay = (old: number, fresh: number): boolean =>
  old === fresh ||
  ([old, fresh].some((time) => time % DAY_MS === 0) && Math.abs(fresh - old) <= FARTHEST_ZONE_MS);

function findPassedOver(
  changes: ChangedBlock["changes"],
  metadata: BlockMetadata = {},
  hasDays = false,
): IsPassedOver {
  const matchers = [isUnnoticed, ...kindsOf(metadata).flatMap((kind) => isUnnoticedIn.get(kind) ?? [])];
  if (isTitledByFolder(changes)) matchers.push((place) => TITLES.includes(place));
  const text = changes.find(({ property }) => property === "content");
  // What a block says may stand in its metadata as well.
  const isText = (old: unknown, fresh: unknown) => old === text?.oldValue && fresh === text?.newValue;
  return (place, old, fresh) =>
    matchers.some((matches) => matches(place)) ||
    (place !== "content" && isText(old, fresh)) ||
    (hasDays && areSameDays(old, fresh));
}

function isNoticeableChange(
  { property, oldValue, newValue }: PropertyChange,
  isPassedOver: IsPassedOver,
): boolean {
  // Of a paragraph of Apple Notes, the text also says where that stands.
  const isParagraph = property === "content" && String(newValue).startsWith('{"text":');
  const [old, fresh] = isParagraph ? [readRecord(oldValue), readRecord(newValue)] : [oldValue, newValue];
  return isOther(old, fresh, property, isPassedOver);
}

function isOther(old: unknown, fresh: unknown, place: string, isPassedOver: IsPassedOver): boolean {
  if (looksAlike(old, fresh) || isPassedOver(place, old, fresh)) return false;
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

/** Systems write the same accents in different ways, and the vault may store the same bytes under another extension. */
const looksAlike = (old: unknown, fresh: unknown): boolean =>
  old === fresh ||
  (typeof old === "string" && typeof fresh === "string" && toComparable(old) === toComparable(fresh));

const toComparable = (text: string): string => text.normalize().replace(STORED_FILE, "$1");

function matchPlaces(places: readonly string[]): IsUnnoticed {
  const exact = new Set<string>();
  const deep = [] as string[][];
  for (const place of places) {
    if (place.includes(".**.")) deep.push(place.split("**"));
    else exact.add(place);
  }
  return (place) =>
    exact.has(place) || deep.some(([start, end]) => place.startsWith(start!) && place.endsWith(end!));
}
