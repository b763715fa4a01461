import { writeFile } from "node:fs/promises";
import { basename, join } from "node:path";
import type { ExportStartRequest } from "../../../../../shared/exports/export-requests.ts";
import type { StageLogger } from "../../../features/import-v2/framework/stage-logger.ts";
import { findMissing, type MissingParts } from "../completeness/find-missing.ts";
import { PackageFolder } from "../packaging/package-folder.ts";
import {
  countSidecarIn,
  PACKAGE_SIDECAR_FILENAME,
  type PackageSidecar,
} from "../packaging/package-sidecar.ts";
import type {
  EmittedFile,
  SourceNativeEmitResult,
  SourceNativeEmitter,
  SourceNativeEmitterRegistry,
} from "./source-native-emitter.ts";
import { tellLostFile } from "./tell-lost-file.ts";

interface SourceNativeRun {
  readonly request: Pick<ExportStartRequest, "datastoreId" | "datastoreName" | "outputPath">;
  readonly datasource: string;
  readonly registry: SourceNativeEmitterRegistry;
  readonly exportId: string;
  readonly appVersion: string;
  readonly logger: Pick<StageLogger, "info">;
  readonly signal?: AbortSignal;
}

export interface SourceNativeExport extends MissingParts {
  readonly packageDir: string;
  readonly emittedFiles: readonly EmittedFile[];
  readonly totalSizeBytes: number;
  readonly sidecar: PackageSidecar;
  /** What went wrong, for people. */
  readonly problems: readonly string[];
}

/** Writes a datastore into a new folder as the files from which it was imported. */
export async function runSourceNativeExport({
  request,
  datasource,
  registry,
  exportId,
  appVersion,
  logger,
  signal,
}: SourceNativeRun): Promise<SourceNativeExport> {
  const emitter = registry.getByDatasource(datasource);
  if (!emitter) {
    throw new Error(
      `runSourceNativeExport: no source-native emitter registered for datasource '${datasource}'. The preflight should have rejected this request with reconstruction-not-available.`,
    );
  }
  const { datastoreId, datastoreName, outputPath } = request;
  const folder = await PackageFolder.create(outputPath, datastoreName);
  try {
    const emitted = await emitter.emit({ datastoreId, outputDir: folder.path, logger, signal });
    const sidecar = describePackage(emitted, { request, emitter, exportId, appVersion });
    await writeFile(join(folder.path, PACKAGE_SIDECAR_FILENAME), JSON.stringify(sidecar, null, 2));
    signal?.throwIfAborted();
    const packageDir = await folder.finish();
    const { files: emittedFiles } = emitted;
    const details = { exportId, datasource, packageDir, fileCount: emittedFiles.length };
    const { filesMatchingSourceArchive: filesMatching, filesRegenerated } =
      sidecar.reconstruction!.byteFidelity;
    logger.info("Source-native export complete", { ...details, filesMatching, filesRegenerated });
    const { expected, lost, reconstructionLossiness } = emitted;
    return {
      packageDir,
      emittedFiles,
      totalSizeBytes: sidecar.package.totalSizeBytes,
      sidecar,
      problems: [...lost.map(tellLostFile), ...reconstructionLossiness.map(({ message }) => message)],
      ...findMissing(packageDir, {
        documents: [],
        files: [...expected.map((name) => [name]), ...lost.map(() => [])],
      }),
    };
  } catch (error) {
    if (signal?.aborted) await folder.discard();
    else folder.giveUpIfLost(error);
    throw error;
  }
}

function describePackage(
  { files: emittedFiles, reconstructionLossiness: lossinessNotes, wireFormatVersion }: SourceNativeEmitResult,
  run: Pick<SourceNativeRun, "request" | "exportId" | "appVersion"> & {
    readonly emitter: SourceNativeEmitter;
  },
): PackageSidecar {
  const { emitter, exportId, appVersion } = run;
  const { datastoreId, datastoreName } = run.request;
  const filesMatching = emittedFiles.filter((file) => file.bytesMatchSourceArchive).length;
  const filesRegenerated = emittedFiles.length - filesMatching;
  const emittedBytes = emittedFiles.reduce((total, { sizeBytes }) => total + sizeBytes, 0);
  return countSidecarIn({
    schemaVersion: 1,
    kestruneVersion: appVersion,
    exportedAt: new Date().toISOString(),
    exportId,
    datastore: { name: datastoreName, guid: datastoreId, sourceFormat: emitter.wireFormat, blockCount: 0 },
    package: {
      files: [...emittedFiles.map(({ path }) => basename(path)), PACKAGE_SIDECAR_FILENAME],
      totalSizeBytes: emittedBytes,
    },
    reconstruction: {
      datasource: emitter.datasource,
      wireFormat: emitter.wireFormat,
      ...(wireFormatVersion !== undefined && { wireFormatVersion }),
      emitterVersion: emitter.version,
      lossinessNotes,
      byteFidelity: { filesMatchingSourceArchive: filesMatching, filesRegenerated },
    },
  });
}

/** What was made anew is worth less than what was kept. */
export function computeSourceNativeQuality({ sidecar }: Pick<SourceNativeExport, "sidecar">) {
  if (!sidecar.reconstruction) return { qualityScore: 100, averageLossiness: 0 };
  const { byteFidelity, lossinessNotes } = sidecar.reconstruction;
  const { filesMatchingSourceArchive, filesRegenerated } = byteFidelity;
  const averageLossiness = filesRegenerated / (filesMatchingSourceArchive + filesRegenerated || 1);
  const score = 100 - averageLossiness * 30 - Math.min(lossinessNotes.length * 5, 20);
  return { qualityScore: Math.round(score), averageLossiness };
}
