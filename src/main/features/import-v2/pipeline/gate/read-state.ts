import { z } from "zod";
import { IMPORTABLE_DATASOURCES } from "../../../../../../shared/datasources/datasources.ts";
import { FILESYSTEM } from "../../../../../../shared/datasources/sources/filesystem.ts";
import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import { createQueryBuilderDatastoreMetadataKv } from "../../../../services/datastore/datastore-metadata-kv.ts";
import type { PipelineContext } from "../../framework/pipeline-context.ts";
import { type WalkOptions, walk } from "../../plugins/filesystem/walk/walk.ts";
import { isPacked, originalPlaceOf } from "../../shared/source-files/place-of.ts";
import type { ReadPlace } from "../followed-place.ts";
import { isRepair } from "../is-repair.ts";
import { hasGoneBack } from "../repairs/has-gone-back.ts";

/** Archives tell the time of a file in steps of two seconds. */
const TIME_STEP_MS = 2000;
const KEY = "readStates";
const STATE = "readState";

const ReadStatesSchema = z.object({
  /** What was read last, by that with which the names of its entries begin: "" for the source's own folder. */
  last: z.record(z.string(), z.object({ place: z.string(), newestFile: z.number() })),
  /** The numbers of the imports that have read an older state. */
  older: z.array(z.number()),
});
type ReadStates = Readonly<z.infer<typeof ReadStatesSchema>>;

/** A folder, or what came in an archive, as it was on one day. */
export interface ReadState {
  /** With which the names of its entries begin. */
  readonly start: string;
  readonly place: string;
  /** In milliseconds since the epoch. */
  readonly newestFile: number;
  /** Whether the last one was read elsewhere, and is later. */
  readonly isOlder: boolean;
  /** Whether the last one was read here as well, or where the source lay until now. */
  readonly isOfSamePlace: boolean;
  /** Whether the vault's dates tell nothing: earlier versions have dated what came in an archive by its unpacking. */
  readonly isVaultUndated?: boolean;
}

const FIND_NEWEST = "SELECT max(mtime) AS time FROM new_state WHERE is_entry";
const FIND_OWN_PLACE = "SELECT source_uri AS place FROM datastore WHERE _id = ?";
const NO_STATES: ReadStates = { last: {}, older: [] };

/**
 * Finds out whether an import reads an older state than the last one: most notes have no date of their own, so their newest file
 * has to tell. Nothing for chosen files, and for a piece of a folder.
 */
export async function judgeReadState(context: PipelineContext, vault: QueryConnection): Promise<void> {
  const { refs, input, tempDb } = context;
  const { datastoreId = 0, eventType, startInSource, isReparseMode, regionScope } = refs;
  const importer = findImporter(context);
  const isKind = isOfFiles(context) || importer?.isInParts === true;
  const start = eventType === "import" ? "" : startInSource;
  if (!isKind || input.source.type !== "directory" || start === undefined || isReparseMode || regionScope) {
    return;
  }
  const place = originalPlaceOf(input.source.path, context);
  const { last, older } = readStates(vault, datastoreId);
  const provide = (state: Omit<ReadState, "start" | "place">) =>
    context.provide(STATE, { start, place, ...state } satisfies ReadState);
  if (isRepair(context)) {
    const isOlder = older.includes(input.metadata?.sourceEventSequence ?? -1);
    provide({ newestFile: 0, isOlder, isOfSamePlace: false });
    return;
  }
  const newestFile = isOfFiles(context)
    ? (tempDb.get<{ time: number | null }>(FIND_NEWEST)!.time ?? 0)
    : await findNewestFile(input.source.path, importer?.supportedTypes, context);
  const known = hasGoneBack(vault, datastoreId) ? undefined : last[start];
  const own = vault.get<{ place: string | null }>(FIND_OWN_PLACE, datastoreId)?.place ?? "";
  if (!known || known.place === place) {
    const isVaultUndated = !known && isPacked(own);
    provide({ newestFile, isOlder: false, isOfSamePlace: true, isVaultUndated });
    return;
  }
  provide({
    newestFile,
    isOlder: newestFile + TIME_STEP_MS <= known.newestFile,
    isOfSamePlace: known.place === own,
  });
}

export const getReadState = (context: PipelineContext): ReadState | undefined =>
  context.getStageMetadata<ReadState>(STATE);

/** Of the files themselves, the vault knows how old each is. */
export const isOfFiles = ({ refs }: Pick<PipelineContext, "refs">): boolean =>
  refs.datasourceName === FILESYSTEM.id;

/** The next import goes by it. */
export function noteReadState(
  context: PipelineContext,
  vault: QueryConnection,
  readPlace: ReadPlace | undefined,
): void {
  const state = getReadState(context);
  if (!state || state.isOlder || isRepair(context)) return;
  // Once files were read at two places, none of these tells how all of them are.
  if (isOfFiles(context) && !state.isOfSamePlace && readPlace?.isOwn) return;
  const { last, older } = readStates(vault, context.refs.datastoreId!);
  const { start, place, newestFile } = state;
  const newest = { place, newestFile: Math.min(newestFile, Date.now()) };
  writeStates({ last: { ...last, [start]: newest }, older }, context, vault);
}

/**
 * Repairs go by it, which read the copy that an import leaves. To be called once its package has a number: one that changes
 * nothing leaves none, and that number goes to the next.
 */
export function noteAgeOfCopy(context: PipelineContext, vault: QueryConnection): void {
  const { datastoreId = 0, eventSequence } = context.refs;
  const { last, older } = readStates(vault, datastoreId);
  const isOlder = getReadState(context)?.isOlder === true;
  if (typeof eventSequence !== "number" || older.includes(eventSequence) === isOlder) return;
  const others = older.filter((sequence) => sequence !== eventSequence);
  writeStates({ last, older: isOlder ? [...others, eventSequence] : others }, context, vault);
}

function writeStates(states: ReadStates, { refs }: PipelineContext, vault: QueryConnection): void {
  createQueryBuilderDatastoreMetadataKv(vault).write(refs.datastoreId!, KEY, JSON.stringify(states));
}

/** Where each folder was read last, by that with which the names of its entries begin. */
export function listPlacesRead(
  vault: QueryConnection,
  datastoreId: number,
): readonly Pick<ReadState, "start" | "place">[] {
  if (hasGoneBack(vault, datastoreId)) return [];
  const { last } = readStates(vault, datastoreId);
  return Object.entries(last).map(([start, { place }]) => ({ start, place }));
}

function readStates(vault: QueryConnection, datastoreId: number): ReadStates {
  const text = createQueryBuilderDatastoreMetadataKv(vault).read(datastoreId, KEY);
  return text === null ? NO_STATES : ReadStatesSchema.parse(JSON.parse(text));
}

/** What programs write beside them, such as how their window stood, tells nothing. */
async function findNewestFile(
  folder: string,
  types: readonly string[] | undefined,
  { fsApi, cancellationToken }: PipelineContext,
): Promise<number> {
  const options: WalkOptions = {
    onlyExtensions: new Set(types),
    hashSizeThresholdBytes: null,
    skipHeadBytes: true,
    followRootLink: true,
    cancellationToken,
  };
  let newest = 0;
  for await (const { kind, stat } of walk(fsApi.toPhysicalPath(folder), options)) {
    if (kind === "file" && stat.mtime !== null) newest = Math.max(newest, Date.parse(stat.mtime));
  }
  return newest;
}

const findImporter = ({ refs }: PipelineContext) =>
  IMPORTABLE_DATASOURCES.find(({ id }) => id === refs.datasourceName)?.importer;
