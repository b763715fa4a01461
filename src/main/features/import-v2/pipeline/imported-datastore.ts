/*
 * Gathers what the event of a finished import records. `describeImportedDatastore` comes first: it
 * checks that the import has a datastore and an event, and joins the statistics of the persistence
 * stage with totals and with what stayed unread. `toEventContext` then takes that description and
 * the same pipeline context and shapes them for the event's writer, with the source replaced by
 * the place where it can be found again.
 */
import { join } from "node:path";
import { NO_ENTRY_CHANGES } from "../../../../../shared/imports/entry-changes.ts";
import type { ImportStatistics, MissingParts } from "../../../../../shared/imports/import-statistics.ts";
import { countLeftOut } from "../../../../../shared/imports/left-out.ts";
import type { TypedEventContext } from "../../../database/vault/events/record-typed-event.ts";
import type { WorkerDbClient } from "../../../database/worker/worker-db-client.ts";
import { collectImporterWarnings } from "../evaluation/collect-importer-warnings.ts";
import { ImportError, ImportErrorCode } from "../framework/import-error.ts";
import type { PipelineContext } from "../framework/pipeline-context.ts";
import { owesOlderPackage } from "../packages/owed-package.ts";
import { deriveSourcePlace } from "../shared/derive-datastore-source-uri.ts";
import { originalPlaceOf } from "../shared/source-files/place-of.ts";
import { countDatastoreTotals } from "./count-datastore-totals.ts";
import { hasOthers, isPlaceUnread, keptChecksumOf } from "./gate/note-kept.ts";
import { UNREAD_KEPT } from "./gate/tell-of-kept.ts";
import type { PersistenceMetadata } from "./persistence-stage.ts";

/**
 * Stands in when parts are known to be missing but none were counted, so `missingParts` can be
 * present with a count of 0. Its presence is the sign, not its count.
 */
const NOTHING_TO_NAME: MissingParts = { count: 0, names: [] };

/** The datastore that an import has changed, as its event tells of it. */
export interface ImportedDatastore {
  readonly datastoreId: number;
  readonly datastoreGuid: string;
  readonly datastoreDir: string;
  readonly eventId: number;
  /** The totals cover the whole datastore. What happened to its entries is counted with the package. */
  readonly statistics: ImportStatistics;
  /** Whether interrupted imports have left changes that no package holds. */
  readonly isOlderOwed: boolean;
}

export function describeImportedDatastore(
  context: PipelineContext,
  vault: WorkerDbClient,
): ImportedDatastore {
  const { importId, refs, executionContext, missingParts, warnings } = context;
  const { datastoreId, datastoreGuid, eventId } = refs;
  const persistence = context.getStageMetadata<PersistenceMetadata>("persistence");
  // The numeric ids are compared with undefined because a plain truth test would also turn away an
  // id of 0.
  if (datastoreId === undefined || !datastoreGuid || eventId === undefined || !persistence) {
    throw new ImportError(ImportErrorCode.INVALID_INPUT, "The import has no datastore or no event");
  }
  const keptChecksum = keptChecksumOf(context);
  // The fields after the spread replace those of the persistence stage, so the order matters.
  // `missingParts` and `keptChecksum` are left out altogether when there is nothing to tell.
  return {
    datastoreId,
    datastoreGuid,
    eventId,
    datastoreDir: join(executionContext.vaultPath, "datastores", datastoreGuid),
    statistics: {
      ...persistence.statistics,
      datastore: countDatastoreTotals(context),
      entries: NO_ENTRY_CHANGES,
      ...((missingParts || hasOthers(context)) && { missingParts: missingParts ?? NOTHING_TO_NAME }),
      isPartlyUnread: isPlaceUnread(context) || warnings.some(({ code }) => code === UNREAD_KEPT),
      ...(keptChecksum !== undefined && { keptChecksum }),
    },
    isOlderOwed: owesOlderPackage(vault.db, datastoreId, importId),
  };
}

/** Where it is read again, and by which copies of it are told apart. */
function findPlace(context: PipelineContext): unknown {
  const { source, metadata } = context.input;
  if (source.type === "directory") return originalPlaceOf(source.path, context);
  // Data without a file has its place derived from the input. Other sources prefer the original
  // URI from the metadata and fall back on the source itself.
  return source.type === "data" ? deriveSourcePlace(context.input) : (metadata?.originalSourceUri ?? source);
}

/**
 * Call it once `eventSequence` is settled: null means that no package was written, and then the
 * warnings go along with `leftOut`. An undefined sequence counts as reported and adds none.
 */
export function toEventContext(
  context: PipelineContext,
  { datastoreId, datastoreGuid, eventId }: ImportedDatastore,
): TypedEventContext {
  const { importId, refs, executionContext, input, leftOut } = context;
  // Without a package there is no report that could say why.
  const isReported = refs.eventSequence !== null;
  // Works on copies and leaves the pipeline's own input as it is. `keepsAll` is true or undefined,
  // not false, and `joins` is cleared so that it is not recorded.
  return {
    importId,
    executionContext,
    input: {
      ...input,
      source: findPlace(context),
      metadata: {
        ...input.metadata,
        keepsAll: keptChecksumOf(context) !== undefined || undefined,
        joins: undefined,
      },
    },
    refs: { ...refs, datastoreId, datastoreGuid, eventId },
    ...(leftOut && {
      leftOut: {
        count: countLeftOut(leftOut),
        ...leftOut,
        ...(!isReported && { warnings: collectImporterWarnings({ pipelineContext: context }) }),
      },
    }),
  };
}
