import { z } from "zod";
import { parseRecord } from "../../../../../shared/values.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { createQueryBuilderDatastoreMetadataKv } from "../../../services/datastore/datastore-metadata-kv.ts";
import type { PipelineContext } from "../framework/pipeline-context.ts";
import type { DiffMetadata } from "../pipeline/diff-strategy.ts";

const OWED_PACKAGE_KEY = "import.package.owed";

const RunSchema = z.object({
  importId: z.string(),
  eventId: z.number(),
  /** Whether the run brings no content that the newest archive lacks. */
  isRereading: z.boolean().optional(),
  /** Whether the vault's blocks are those of the newest package all the same. */
  isWithoutChanges: z.boolean().optional(),
});

const OwedPackageSchema = z.object({
  /** The run that changes the datastore, or was interrupted while it did. */
  run: RunSchema.optional(),
  /** Whether earlier runs have left changes or attachments that no package holds. */
  isOlderOwed: z.boolean(),
});

export type OwedRun = z.infer<typeof RunSchema>;
export type OwedPackage = z.infer<typeof OwedPackageSchema>;

/**
 * A datastore's blocks change before the event package that tells of it is there. Until then this note stands in the
 * vault, so that whoever comes after an interrupted run knows that the newest package is not what the vault holds.
 */
export function readOwedPackage(vault: QueryConnection, datastoreId: number): OwedPackage | undefined {
  const text = createQueryBuilderDatastoreMetadataKv(vault).read(datastoreId, OWED_PACKAGE_KEY);
  return text === null ? undefined : OwedPackageSchema.parse(parseRecord(text));
}

/** To be called together with a run's first change to the blocks. */
export function markPackageOwed(
  vault: QueryConnection,
  datastoreId: number,
  context: Pick<PipelineContext, "importId" | "refs" | "input" | "getStageMetadata">,
): void {
  const { importId, refs, input } = context;
  const { eventId, isReparseMode } = refs;
  if (eventId === undefined) return;
  const isRereading = isReparseMode === true || input.metadata?.sourceEventSequence !== undefined;
  const isOlderOwed = owesOlderPackage(vault, datastoreId, importId);
  const isWithoutChanges = !changesBlocks(context) && !findUnpackagedRun(vault, datastoreId);
  const run = { importId, eventId, isRereading, isWithoutChanges };
  writeOwedPackage(vault, datastoreId, { run, isOlderOwed });
}

/** The last run that may have changed the datastore's blocks since its newest package. It may still be at work. */
export function findUnpackagedRun(vault: QueryConnection, datastoreId: number): OwedRun | undefined {
  const run = readOwedPackage(vault, datastoreId)?.run;
  return run?.isWithoutChanges ? undefined : run;
}

/** Whether the changes of earlier runs are still to go into a package. */
export function owesOlderPackage(vault: QueryConnection, datastoreId: number, importId: string): boolean {
  const owed = readOwedPackage(vault, datastoreId);
  return owed !== undefined && (owed.isOlderOwed || owed.run?.importId !== importId);
}

/** To be called together with the record of the event whose package was committed. */
export function settleOwedPackage(
  vault: QueryConnection,
  datastoreId: number,
  { isOlderOwed }: Pick<OwedPackage, "isOlderOwed">,
): void {
  if (isOlderOwed) writeOwedPackage(vault, datastoreId, { isOlderOwed });
  else createQueryBuilderDatastoreMetadataKv(vault).remove(datastoreId, OWED_PACKAGE_KEY);
}

/** Whether the datastore holds content of interrupted imports that no archive of its source has. */
export function hasOutgrownArchive(vault: QueryConnection, datastoreId: number): boolean {
  const owed = readOwedPackage(vault, datastoreId);
  return owed !== undefined && (owed.isOlderOwed || owed.run?.isRereading !== true);
}

/** To parse blocks anew leaves them as they are. */
function changesBlocks(context: Pick<PipelineContext, "refs" | "getStageMetadata">): boolean {
  const stats = context.getStageMetadata<DiffMetadata>("diff")?.stats;
  return !context.refs.isReparseMode && (!stats || stats.added + stats.modified + stats.deleted > 0);
}

function writeOwedPackage(vault: QueryConnection, datastoreId: number, owed: OwedPackage): void {
  createQueryBuilderDatastoreMetadataKv(vault).write(datastoreId, OWED_PACKAGE_KEY, JSON.stringify(owed));
}
