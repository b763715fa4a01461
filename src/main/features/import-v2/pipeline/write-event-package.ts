import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { type EntryChanges, NO_ENTRY_CHANGES } from "../../../../../shared/imports/entry-changes.ts";
import { buildEvaluationReport } from "../evaluation/build-evaluation-report.ts";
import { resolveDatastoreTelemetry } from "../evaluation/datastore-telemetry.ts";
import type { PipelineContext } from "../framework/pipeline-context.ts";
import type { ResourceReference } from "../framework/resource-reference.ts";
import { CommitCoordinator, type ResourceCopyResult } from "../packages/commit-coordinator.ts";
import { copySourceArchive } from "../packages/copy-source-archive.ts";
import { iterateEventFiles } from "../packages/event-files.ts";
import { eventResourcesFolder } from "../packages/event-folders.ts";
import type { EventPackage } from "../packages/event-package.ts";
import type { EventCommitOptions } from "../packages/event-package-metadata.ts";
import type { SourceArchiveResult } from "../packages/source-archive-result.ts";
import type { ImportedDatastore } from "./imported-datastore.ts";
import { countNoticeableChanges } from "./noticeable-changes.ts";
import type { TransformationMetadata } from "./transformation-stage.ts";
import { writePackageCsvs } from "./write-package-csvs.ts";

export interface WrittenEventPackage {
  readonly options: EventCommitOptions;
  readonly resources: readonly ResourceCopyResult[];
  readonly sourceArchive: SourceArchiveResult | undefined;
}

/** Fills a staged package with what the import read and made. */
export async function writeEventPackage(
  context: PipelineContext,
  datastore: ImportedDatastore,
  event: EventPackage,
): Promise<WrittenEventPackage> {
  const transformation = context.getStageMetadata<TransformationMetadata>("transformation")!;
  context.emitProgress(10, "Copying resources");
  const references: ResourceReference[] = [];
  for await (const reference of iterateEventFiles(context, datastore.datastoreDir))
    references.push(reference);
  const resources = await copyResources(references, context);

  context.emitProgress(20, "Archiving source data");
  const { datasourceName, importType } = event.metadata;
  const { importId, logger, tempDb } = context;
  const sourceArchive = await copySourceArchive(
    transformation.sourceArchive,
    event.dataDir,
    importId,
    datasourceName,
    context,
  );

  const { diffStats, sincePackage } = await writePackageCsvs(context, event, datastore);
  const statistics = {
    ...datastore.statistics,
    activity: { ...datastore.statistics.activity, ...sincePackage?.activity },
    entries: sincePackage?.entries ?? countChangedEntries(context),
  };

  context.emitProgress(60, "Writing evaluation report");
  const report = await buildEvaluationReport({
    tempDb,
    pipelineContext: context,
    importId,
    datasourceName,
    importType,
    statistics,
    logger,
    datastoreGuid: datastore.datastoreGuid,
    datastoreTelemetry: resolveDatastoreTelemetry(logger, context.refs.datastoreFindings),
  });
  await writeFile(event.evaluationReportPath, JSON.stringify(report, null, 2));

  const dataFolders = sourceArchive?.directories ?? [];
  const options = {
    statistics,
    diffStats,
    resourceFilenames: [...new Set(resources.map(({ hashFilename }) => hashFilename))],
    ...(dataFolders.length > 0 && { dataFolders }),
  };
  return { options, resources, sourceArchive };
}

/** A text that is only parsed anew still says the same. */
const countChangedEntries = (context: PipelineContext): EntryChanges =>
  context.refs.isReparseMode ? NO_ENTRY_CHANGES : countNoticeableChanges(context).entries;

/** Attachments go to their final place at once; the rest of the package follows them there. */
export async function copyResources(
  resources: readonly ResourceReference[],
  context: PipelineContext,
): Promise<readonly ResourceCopyResult[]> {
  const { datastoreGuid, eventSequence } = context.refs;
  if (!datastoreGuid || !eventSequence) {
    throw new Error("[CleanupStage] copyResources: datastoreGuid and eventSequence refs required");
  }
  const datastoreDir = join(context.executionContext.vaultPath, "datastores", datastoreGuid);
  const transformation = context.getStageMetadata<TransformationMetadata>("transformation");
  return new CommitCoordinator({
    context,
    resources,
    datastoreGuid,
    datastoreDir,
    newEventSequence: eventSequence,
    newEventResourcesDir: eventResourcesFolder(datastoreDir, eventSequence),
    pluginSupportsResources: transformation?.pluginSupportsResources ?? true,
  }).run();
}
