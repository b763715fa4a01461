/*
 * Makes an earlier block state, already laid out in a temporary database, the vault's present one
 * by sending it through import stages as an update. Comparing comes first and yields the diff and
 * the context that the later stages share. The number of deletions may then end the run with a
 * request for consent; otherwise the event is checked, the stages run, and the commit comes last.
 * The comparison can also be used alone, by a caller that only wants to know what would change.
 */
import { join } from "node:path";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { CancellationToken } from "../../../features/import-v2/framework/cancellation-token.ts";
import type { ImportExecutionContext } from "../../../features/import-v2/framework/import-execution-context.ts";
import { PipelineContext } from "../../../features/import-v2/framework/pipeline-context.ts";
import type { RegionScope } from "../../../features/import-v2/framework/region-scope.ts";
import { preflightEvent } from "../../../features/import-v2/packages/preflight-event.ts";
import { ParsingStage } from "../../../features/import-v2/parsing/parsing-stage.ts";
import { createStageLogger } from "../../../features/import-v2/pipeline/create-stage-logger.ts";
import { GuidDiffStrategy } from "../../../features/import-v2/pipeline/guid-diff-strategy.ts";
import { HierarchyStage } from "../../../features/import-v2/pipeline/hierarchy-stage.ts";
import { enforceProjectDatastoreRegionScope } from "../../../features/import-v2/pipeline/project-region-contract.ts";
import { WorkerFsApi } from "../../../filesystem/worker/worker-fs-api.ts";
import { commitRewindPackage } from "./commit-rewind-package.ts";
import { evaluateMassDeletionGuard, type PlannedRewind } from "./mass-deletion-consent.ts";
import type { ClearRemovedVectors } from "./rewind-effects.ts";
import type { RewindOutcome } from "./rewind-outcome.ts";
import type { DatastoreLocation } from "./rewind-task.ts";

export interface RewindPipelineArgs extends PlannedRewind, ComparedState {
  readonly graphProjectionEnabled: boolean;
  readonly clearRemovedVectors: ClearRemovedVectors;
}

/** An earlier state in a temporary database, and where the present one is. */
export interface ComparedState
  extends DatastoreLocation,
    Pick<PlannedRewind, "tempDb" | "dbClient" | "datastoreId"> {
  readonly regionScope?: RegionScope | undefined;
  readonly cancellationToken: CancellationToken;
}

const log = OTelLoggerFactory.getLogger("kestrune.datastore.rewind");

/**
 * The inner join gives no row for a datastore without a datasource; the name then falls back to
 * "rewind".
 */
const SELECT_DATASOURCE = `
  SELECT datasource.name FROM datastore JOIN datasource ON datasource._id = datastore.datasource
  WHERE datastore._id = ?`;

/** Makes the vault's blocks those of the temporary database. The caller holds the vault's write gate. */
export async function runRewindPipeline(args: RewindPipelineArgs): Promise<RewindOutcome> {
  const { context, diff } = await compareWithPresent(args);
  // Stands before the preflight and the commit, so a rewind that needs consent ends here and can
  // simply be started again with the confirmation.
  const consent = await evaluateMassDeletionGuard(args, diff.stats.deleted);
  if (consent.status === "confirmation-required") return consent;

  await preflightEvent(context, args.dbClient, { isAtomic: true });
  await new HierarchyStage().execute(context);
  await new ParsingStage().execute(context);
  // The stages above got only the context; the commit also needs the caller's arguments. The tip
  // is handed on as the source of the rewind: going from event 2 to 1 gives sourceTipSequence 2.
  return commitRewindPackage({
    ...args,
    context,
    datastoreDir: join(args.vaultPath, "datastores", args.datastoreGuid),
    sourceTipSequence: args.tipSequence,
    diffStats: diff.stats,
  });
}

/** Finds out what has to change for the datastore to be as it was. Changes nothing yet. */
export async function compareWithPresent(state: ComparedState) {
  const { dbClient, datastoreId, regionScope } = state;
  const context = createRewindContext(state);
  // The check and the diff must be given the same scope, or blocks would be compared that the
  // check has not covered.
  await enforceProjectDatastoreRegionScope(context, dbClient, datastoreId, regionScope);
  const diff = await new GuidDiffStrategy({ isOfSource: false }).execute(
    context,
    datastoreId,
    dbClient,
    regionScope,
  );
  // The diff goes two ways: the stages get it through the context, while the pipeline reads its
  // statistics from the returned object.
  context.provide("diff", diff);
  return { context, diff };
}

function createRewindContext(args: ComparedState): PipelineContext {
  const { tempDb, dbClient, datastoreId, datastoreGuid, regionScope, cancellationToken } = args;
  const { importId } = tempDb;
  const executionContext = buildRewindExecutionContext(args);
  // Texts are annotated as the datastore's own importer would have it.
  const datasourceName = dbClient.db.get<{ name: string }>(SELECT_DATASOURCE, datastoreId)?.name ?? "rewind";
  // Import and correlation share the temporary database's id. The source carries no data, as the
  // blocks already lie in that database.
  const context = new PipelineContext({
    importId,
    correlationId: importId,
    tempDb,
    executionContext,
    cancellationToken,
    fsApi: new WorkerFsApi({ executionContext }),
    logger: createStageLogger(log, "rewind"),
    input: {
      datasourceName,
      datastoreName: datastoreGuid,
      datastoreDescription: "",
      datastoreId: datastoreGuid,
      importType: "manual",
      source: { type: "data", data: null },
    },
  });
  // Take care with this name: the ref holds the datastore's row number, while datastoreId in the
  // input above is its GUID.
  context.setRef("datastoreId", datastoreId);
  context.setRef("datastoreGuid", datastoreGuid);
  context.setRef("datasourceName", datasourceName);
  context.setRef("datastoreName", datastoreGuid);
  context.setRef("eventType", "update");
  // Without a scope the ref is left out altogether and not set to undefined.
  if (regionScope) context.setRef("regionScope", regionScope);
  return context;
}

function buildRewindExecutionContext({
  vaultId,
  vaultPath,
  vaultDbPath: dbPath,
}: ComparedState): ImportExecutionContext {
  const tempDir = join(vaultPath, ".import-staging");
  // The staging folder lies inside the vault, next to the datastores.
  const paths = [vaultPath, join(vaultPath, "datastores"), tempDir];
  return {
    userId: "rewind",
    vaultId,
    vaultPath,
    dbPath,
    tempDir,
    readablePaths: paths,
    writablePaths: paths,
    importSourcePath: "",
    externalResourcesPath: join(vaultPath, "resources"),
  };
}
