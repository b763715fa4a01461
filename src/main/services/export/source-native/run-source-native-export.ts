import { mkdir, writeFile } from "node:fs/promises";
import { basename, join } from "node:path";
import type { ExportStartRequest } from "../../../../../shared/exports/export-requests.ts";
import type { StageLogger } from "../../../features/import-v2/framework/stage-logger.ts";
import { PathBlacklist } from "../../../filesystem/guards/path-blacklist.ts";
import { hasErrorCode } from "../../../libs/has-error-code.ts";
import { firstFreePath, packageFolderName } from "../packaging/package-folder.ts";
import {
  countSidecarIn,
  PACKAGE_SIDECAR_FILENAME,
  type PackageSidecar,
} from "../packaging/package-sidecar.ts";
import type { EmittedFile, SourceNativeEmitterRegistry } from "./source-native-emitter.ts";

interface SourceNativeRun {
  readonly request: Pick<ExportStartRequest, "datastoreId" | "datastoreName" | "outputPath">;
  readonly datasource: string;
  readonly registry: SourceNativeEmitterRegistry;
  readonly exportId: string;
  readonly appVersion: string;
  readonly logger: Pick<StageLogger, "info">;
}

export interface SourceNativeExport {
  readonly packageDir: string;
  readonly emittedFiles: readonly EmittedFile[];
  readonly totalSizeBytes: number;
  readonly sidecar: PackageSidecar;
}

/** Writes a datastore into a new folder as the files from which it was imported. */
export async function runSourceNativeExport({
  request,
  datasource,
  registry,
  exportId,
  appVersion,
  logger,
}: SourceNativeRun): Promise<SourceNativeExport> {
  const emitter = registry.getByDatasource(datasource);
  if (!emitter) {
    throw new Error(
      `runSourceNativeExport: no source-native emitter registered for datasource '${datasource}'. The preflight should have rejected this request with reconstruction-not-available.`,
    );
  }
  const { datastoreId, datastoreName, outputPath } = request;
  const packageDir = await createFolder(outputPath, datastoreName);
  const emitted = await emitter.emit({ datastoreId, outputDir: packageDir, logger });
  const { files: emittedFiles, reconstructionLossiness: lossinessNotes, wireFormatVersion } = emitted;
  const filesMatching = emittedFiles.filter((file) => file.bytesMatchSourceArchive).length;
  const filesRegenerated = emittedFiles.length - filesMatching;
  const emittedBytes = emittedFiles.reduce((total, { sizeBytes }) => total + sizeBytes, 0);
  const sidecar = countSidecarIn({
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
      datasource,
      wireFormat: emitter.wireFormat,
      ...(wireFormatVersion !== undefined && { wireFormatVersion }),
      emitterVersion: emitter.version,
      lossinessNotes,
      byteFidelity: { filesMatchingSourceArchive: filesMatching, filesRegenerated },
    },
  });
  await writeFile(join(packageDir, PACKAGE_SIDECAR_FILENAME), JSON.stringify(sidecar, null, 2));
  const details = { exportId, datasource, packageDir, fileCount: emittedFiles.length };
  logger.info("Source-native export complete", { ...details, filesMatching, filesRegenerated });
  return { packageDir, emittedFiles, totalSizeBytes: sidecar.package.totalSizeBytes, sidecar };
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

async function createFolder(outputPath: string, datastoreName: string): Promise<string> {
  PathBlacklist.validate(outputPath, "write");
  await mkdir(outputPath, { recursive: true });
  return firstFreePath(join(outputPath, packageFolderName(datastoreName)), async (path) => {
    try {
      await mkdir(path);
      return false;
    } catch (error) {
      if (hasErrorCode(error, "EEXIST")) return true;
      throw error;
    }
  });
}
