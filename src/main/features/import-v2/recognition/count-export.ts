import { statSync } from "node:fs";
import { basename } from "node:path";
import type { ImportSource } from "../../../../../shared/imports/import-input.ts";
import type { ExportCounts, RecognitionRequest } from "../../../../../shared/imports/recognition.ts";
import { WorkerFsApi } from "../../../filesystem/worker/worker-fs-api.ts";
import { UserPathValidator } from "../orchestration/user-path-validator.ts";
import { IMPORT_PLUGINS } from "../pipeline/import-plugins.ts";

/** Has the importer tell how much the paths hold. Fails for those from which nothing may be imported. */
export async function countExport({ paths, kind }: RecognitionRequest): Promise<ExportCounts> {
  const plugin = await IMPORT_PLUGINS[kind]?.();
  if (!plugin?.countExport) throw new Error(`Nothing here counts what exports of "${kind}" hold`);
  const chosen = paths.map(UserPathValidator.validateUserPath);
  return plugin.countExport(toSource(chosen), allowReading(chosen));
}

function toSource(paths: readonly string[]): ImportSource {
  const files = paths.map((path) => ({ path, name: basename(path), size: statSync(path).size }));
  const [only, ...others] = files;
  if (!only || others.length > 0) return { type: "files", files };
  return statSync(only.path).isDirectory()
    ? { type: "directory", path: only.path }
    : { type: "file", ...only };
}

const allowReading = (readablePaths: readonly string[]): WorkerFsApi =>
  new WorkerFsApi({
    executionContext: {
      ...{ userId: "", vaultId: "", vaultPath: "", dbPath: "", tempDir: "" },
      ...{ readablePaths, writablePaths: [], importSourcePath: "", externalResourcesPath: "" },
    },
  });
