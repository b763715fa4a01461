import { IMPORTABLE_DATASOURCES } from "../../../../../../shared/datasources/datasources.ts";
import { isSamePlace } from "../../../../../../shared/datasources/is-same-place.ts";
import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import type { PipelineContext } from "../../framework/pipeline-context.ts";
import { deriveSourcePlace } from "../../shared/derive-datastore-source-uri.ts";
import { type EarlierSource, findEarlierSource } from "../../shared/source-files/earlier-source.ts";
import { isGone } from "../../shared/source-files/place-of.ts";
import { titleOf } from "../pairing/pair-entries.ts";
import { takeOverBlocks } from "./take-over-blocks.ts";
import { nameKept } from "./tell-of-kept.ts";

/** The source's own place among those that have a block, wherever it lies by now. */
const OWN = "";
const HALF = 0.5;

/** As SQL: the places that have a block, as JSON. */
const placesOf = (block: string) =>
  `coalesce(iif(json_valid(${block}.metadata), ${block}.metadata -> '$.sourcePlaces', NULL), '["${OWN}"]')`;

// What lies in an entry is nowhere without that.
const HAS_OTHER_PLACES = `
  SELECT 1 FROM previous_state AS old WHERE is_entry AND ${placesOf("old")} <> '["${OWN}"]' LIMIT 1`;
const INDEX = "CREATE INDEX IF NOT EXISTS idx_prev_state_container ON previous_state (container)";

const isOfType = (block: string, types: string) =>
  `coalesce(iif(json_valid(${block}.metadata), ${block}.metadata ->> '$.entity.type', NULL), '') IN (${types})`;

// Every phone has the same people and chats, so only what was said in these tells. A text that was spared since its chat is
// unchanged is there as well. Another browser gives bookmarks new names, but the same titles and addresses.
const COMPARE_TEXTS = `
  SELECT place.value AS place, total(
    new.id IS NOT NULL OR old.is_entry AND ${titleOf("old")} IN (
      SELECT ${titleOf("own")} FROM new_state AS own WHERE own.is_entry AND own.id <= :lastRead)) / count(*) AS share
  FROM previous_state AS old CROSS JOIN json_each(${placesOf("old")}) AS place
  LEFT JOIN previous_state AS holder ON holder.source_uid = old.container
  LEFT JOIN new_state AS new ON new.source_uid = old.source_uid
  LEFT JOIN new_state AS new_holder ON new_holder.source_uid = old.container
  WHERE (new.id IS NULL OR new.id <= :lastRead OR new_holder.id <= :lastRead) AND iif(old.is_entry,
    NOT ${isOfType("old", "'Contact', 'Conversation'")}
      AND NOT EXISTS (SELECT 1 FROM previous_state AS text WHERE text.container = old.source_uid),
    holder.is_entry AND NOT old.is_boundary AND NOT ${isOfType("holder", "'Contact'")})
  GROUP BY place.value ORDER BY share DESC, count(*) DESC, place.value`;

const SELECT_ELSEWHERE = `
  SELECT source_uid FROM previous_state AS old
  WHERE NOT EXISTS (SELECT 1 FROM new_state AS new WHERE new.source_uid = old.source_uid)
    AND EXISTS (SELECT 1 FROM json_each(${placesOf("old")}) WHERE value IS NOT ?)`;

// Of a chat that was read, only some texts may be kept.
const SELECT_NAMED = `
  SELECT source_uid FROM kept_block CROSS JOIN previous_state AS old USING (source_uid)
  WHERE old.is_entry OR NOT old.is_boundary AND old.container NOT IN (SELECT source_uid FROM kept_block)`;

const NOTE_PLACES = `
  UPDATE new_state SET metadata = iif(places = '["${OWN}"]', json_remove(metadata, '$.sourcePlaces'),
    json_set(iif(json_valid(metadata), metadata, '{}'), '$.sourcePlaces', json(places)))
  FROM (
    SELECT new.id AS block, ${placesOf("new")} AS noted, places_now(
      iif(old.id IS NULL, '[]', ${placesOf("old")}),
      new.id <= :lastRead OR new.id <= :lastFound AND coalesce(holder.id <= :lastRead, FALSE)) AS places
    FROM new_state AS new LEFT JOIN previous_state AS old ON old.source_uid = new.source_uid
    LEFT JOIN new_state AS holder ON holder.source_uid = new.container
  ) WHERE block = new_state.id AND places <> noted`;

interface PlaceShare {
  readonly place: string;
  /** How much of what it had was found now, from 0 to 1. */
  readonly share: number;
}

/**
 * Somebody may choose another profile of the browser, or the notes of another person. Each entry notes the places that have
 * it, and goes when it is gone from all of them. To be called before anything is taken over from the vault; what it answers,
 * once renamed entries have been found again.
 */
export function watchForOtherSource(context: PipelineContext, vault: QueryConnection): () => void {
  const { tempDb, refs } = context;
  const source = findEarlierSource(vault, context);
  const importer = IMPORTABLE_DATASOURCES.find(({ id }) => id === refs.datasourceName)?.importer;
  if (!source?.place || !importer?.guide.mainFile?.isInUse) return () => {};
  const isOwnPlace = !source.isCopy && isSamePlace(source.place, deriveSourcePlace(context.input), importer);
  if ((isOwnPlace || source.isCopy) && !tempDb.get(HAS_OTHER_PLACES)) return () => {};
  const lastRead = findLastBlock(context);
  return () => {
    tempDb.run(INDEX);
    keepOtherPlaces(context, source, lastRead, isOwnPlace ? OWN : findReadPlace(context, source, lastRead));
  };
}

const findLastBlock = ({ tempDb }: PipelineContext): number =>
  tempDb.get<{ id: number | null }>("SELECT max(id) AS id FROM new_state")?.id ?? 0;

/** Of the places that the vault knows, the one that was read now, even if it lies elsewhere by now. */
function findReadPlace(
  { tempDb, input }: PipelineContext,
  { isCopy }: EarlierSource,
  lastRead: number,
): string | undefined {
  const places = tempDb.all<PlaceShare>(COMPARE_TEXTS, { lastRead });
  const chosen = deriveSourcePlace(input);
  if (!isCopy && places.some(({ place }) => place === chosen)) return chosen;
  if (places.every(({ place }) => place !== OWN)) return OWN;
  const { place, share } = places[0]!;
  // A copy is always of one of them.
  return share >= HALF || (isCopy && share > 0) ? place : undefined;
}

function keepOtherPlaces(
  context: PipelineContext,
  source: EarlierSource,
  lastRead: number,
  read: string | undefined,
): void {
  const { tempDb, input } = context;
  // The source goes on where it was read now.
  const isOwnGone = read !== OWN && !source.isCopy && isGone(source.place);
  const isOwn = read === OWN || isOwnGone;
  const readNow = source.isCopy ? (read ?? OWN) : deriveSourcePlace(input);
  const lastFound = findLastBlock(context);
  takeOverBlocks(tempDb, SELECT_ELSEWHERE, [read ?? null], () => {
    if (read !== OWN) nameKept(context, SELECT_NAMED);
  });
  tempDb.defineFunction("places_now", (places, isFound) => {
    const others = (JSON.parse(places!) as string[]).filter((place) => place !== read);
    const now = new Set(others.map((place) => (isOwnGone && place === OWN ? source.place : place)));
    if (isFound === "1" || now.size === 0) now.add(isOwn ? OWN : readNow);
    return JSON.stringify([...now].sort());
  });
  tempDb.run(NOTE_PLACES, { lastRead, lastFound });
  if (!isOwn) source.notePiece();
}
