import { IMPORTABLE_DATASOURCES } from "../../../../../../shared/datasources/datasources.ts";
import { hasPlace } from "../../../../../../shared/datasources/has-place.ts";
import { isSamePlace } from "../../../../../../shared/datasources/is-same-place.ts";
import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import { isInside } from "../../../../filesystem/guards/is-inside.ts";
import type { PipelineContext } from "../../framework/pipeline-context.ts";
import { deriveSourcePlace } from "../../shared/derive-datastore-source-uri.ts";
import {
  areFilesNamed,
  type EarlierSource,
  findEarlierSource,
} from "../../shared/source-files/earlier-source.ts";
import { isGone } from "../../shared/source-files/place-of.ts";
import { titleOf } from "../pairing/pair-entries.ts";
import { takeOverBlocks } from "./take-over-blocks.ts";
import { nameKept } from "./tell-of-kept.ts";

/** Where blocks were read that the source's own place has never had; "" for its own ones. */
const placeOf = (block: string) =>
  `coalesce(iif(json_valid(${block}.metadata), ${block}.metadata ->> '$.sourcePlace', NULL), '')`;
const setPlace = (place: string) =>
  `UPDATE new_state SET metadata = json_set(iif(json_valid(metadata), metadata, '{}'), '$.sourcePlace', ${place})`;

const INDEX = "CREATE INDEX IF NOT EXISTS idx_prev_state_container ON previous_state (container)";

// Chats with the same person are called the same on every phone, so only what was said in them tells. A text that was spared
// since its chat is unchanged is there as well. Another browser gives bookmarks new names, but the same titles and addresses.
const COMPARE_TEXTS = `
  SELECT ${placeOf("old")} AS place, count(*) AS texts, total(
    new.id IS NOT NULL OR old.is_entry AND ${titleOf("old")} IN (
      SELECT ${titleOf("own")} FROM new_state AS own WHERE own.is_entry AND own.id <= :lastRead)) AS found
  FROM previous_state AS old
  LEFT JOIN previous_state AS holder ON holder.source_uid = old.container
  LEFT JOIN new_state AS new ON new.source_uid = old.source_uid
  LEFT JOIN new_state AS new_holder ON new_holder.source_uid = old.container
  WHERE (new.id IS NULL OR new.id <= :lastRead OR new_holder.id <= :lastRead) AND iif(old.is_entry,
    NOT EXISTS (SELECT 1 FROM previous_state AS text WHERE text.container = old.source_uid),
    holder.is_entry AND NOT old.is_boundary)
  GROUP BY place`;

const selectAbsent = (condition: string) => `
  SELECT source_uid FROM previous_state AS old
  WHERE NOT EXISTS (SELECT 1 FROM new_state AS new WHERE new.source_uid = old.source_uid) AND ${condition}`;
const SELECT_OF_OTHERS = selectAbsent(`${placeOf("old")} <> ''`);
const SELECT_UNREAD = selectAbsent(`${placeOf("old")} NOT IN (SELECT value FROM json_each(?))`);

// Of a chat that was read, only some texts may be kept.
const SELECT_NAMED = `
  SELECT source_uid FROM kept_block CROSS JOIN previous_state AS old USING (source_uid)
  WHERE old.is_entry OR NOT old.is_boundary AND old.container NOT IN (SELECT source_uid FROM kept_block)`;

const NOTE_READ = `
  ${setPlace(":place")}
  WHERE id <= :lastRead AND coalesce((
    SELECT ${placeOf("old")} <> '' FROM previous_state AS old WHERE old.source_uid = new_state.source_uid), TRUE)`;
const NOTE_KEPT = `
  ${setPlace(":place")}
  WHERE source_uid IN (SELECT source_uid FROM kept_block) AND ${placeOf("new_state")} = ''`;

interface PlaceTexts {
  readonly place: string;
  readonly texts: number;
  readonly found: number;
}

/**
 * Somebody may choose another profile of the browser, or the notes of another person. What comes from there notes that, and
 * only goes when it is gone there; the source's own entries only go when they are gone from its own place. To be called
 * before anything is taken over from the vault; what it answers, once renamed entries have been found again.
 */
export function watchForOtherSource(context: PipelineContext, vault: QueryConnection): () => void {
  const { tempDb, refs, input } = context;
  const source = findEarlierSource(vault, context);
  const importer = IMPORTABLE_DATASOURCES.find(({ id }) => id === refs.datasourceName)?.importer;
  // The workspace of a project's assistant lies where it always does.
  const isOfPlace =
    refs.regionScope === undefined && importer && hasPlace(importer) && !areFilesNamed(context);
  if (!source?.place || !isOfPlace) return () => {};
  const chosen = deriveSourcePlace(input);
  const isOwnPlace = importer.isFolderInUse
    ? isInside(source.place, chosen) || isInside(chosen, source.place)
    : isSamePlace(source.place, chosen, importer);
  if (!source.isCopy && isOwnPlace) {
    return () => {
      if (tempDb.get(`${SELECT_OF_OTHERS} LIMIT 1`)) takeOverBlocks(tempDb, SELECT_OF_OTHERS);
    };
  }
  const { lastRead } = tempDb.get<{ lastRead: number | null }>("SELECT max(id) AS lastRead FROM new_state")!;
  return () => keepOtherPlaces(context, source, lastRead ?? 0);
}

function keepOtherPlaces(context: PipelineContext, source: EarlierSource, lastRead: number): void {
  const { tempDb } = context;
  tempDb.run(INDEX);
  const places = tempDb.all<PlaceTexts>(COMPARE_TEXTS, { lastRead });
  // A copy is of the source, whatever that has lost since.
  if (source.isCopy && places.every(({ place }) => place === "")) return;
  const read = findReadPlaces(context, source, places);
  const isOwn = read.includes("");
  const isOwnGone = !isOwn && !source.isCopy && isGone(source.place);
  takeOverBlocks(tempDb, SELECT_UNREAD, [JSON.stringify(read)], () => {
    if (!isOwn) nameKept(context, SELECT_NAMED);
    // The source goes on where it was read now.
    if (isOwnGone) tempDb.run(NOTE_KEPT, { place: source.place });
  });
  if (isOwn || isOwnGone) return;
  source.notePiece();
  const place = source.isCopy ? read[0] : deriveSourcePlace(context.input);
  if (place !== undefined) tempDb.run(NOTE_READ, { place, lastRead });
}

/** Of the places from which the source has entries, those that were read now, even if they lie elsewhere by now. */
function findReadPlaces(
  { input }: PipelineContext,
  source: EarlierSource,
  places: readonly PlaceTexts[],
): readonly string[] {
  const chosen = deriveSourcePlace(input);
  if (!source.isCopy && places.some(({ place }) => place === chosen)) return [chosen];
  const isRead = ({ place, texts, found }: PlaceTexts) =>
    found > 0 && (found * 2 >= texts || source.isCopy || isGone(place || source.place));
  const read = places.filter(isRead).map(({ place }) => place);
  return places.some(({ place }) => place === "") ? read : ["", ...read];
}
