import { randomUUID } from "node:crypto";
import { statSync } from "node:fs";
import { mkdir, rm } from "node:fs/promises";
import { basename, join } from "node:path";
import type { ImportSource } from "../../../../../shared/imports/import-input.ts";
import type { ExportCounts, RecognitionRequest } from "../../../../../shared/imports/recognition.ts";
import { WorkerFsApi } from "../../../filesystem/worker/worker-fs-api.ts";
import { type ArchivePlace, findArchive } from "../archives/find-archive.ts";
import { unpackArchive } from "../archives/unpack-archive.ts";
import { toImportSource } from "../archives/unpacked-source.ts";
import { chooseTemporaryFolder } from "../orchestration/choose-temporary-folder.ts";
import { UserPathValidator } from "../orchestration/user-path-validator.ts";
import { IMPORT_PLUGINS } from "../pipeline/import-plugins.ts";

/** More would take too long for a mere count. */
const MOST_UNPACKED_BYTES = 32 * 1024 * 1024;
const USER_ONLY = 0o700;

type CountExport = (source: ImportSource, readablePaths: readonly string[]) => Promise<ExportCounts>;

/** Has the importer tell how much the paths hold. Fails for those from which nothing may be imported. */
export async function countExport({ paths, kind }: RecognitionRequest): Promise<ExportCounts> {
  const plugin = await IMPORT_PLUGINS[kind]?.();
  if (!plugin?.countExport) throw new Error(`Nothing here counts what exports of "${kind}" hold`);
  const count: CountExport = (source, readable) => plugin.countExport!(source, allowReading(readable));
  const archive = paths.length === 1 ? findArchive(paths[0]!) : undefined;
  if (archive) return countPacked(archive, kind, count);
  const chosen = paths.map(UserPathValidator.validateUserPath);
  return count(toSource(chosen), chosen);
}

/** Counts nothing in an archive that is large, or can't be unpacked: the import says why. */
async function countPacked(
  { zipPath, member }: ArchivePlace,
  plugin: string,
  count: CountExport,
): Promise<ExportCounts> {
  // Should the process be killed, it is removed with those of imports.
  const parent = join(chooseTemporaryFolder(), `count-${randomUUID()}.${process.pid}`);
  await mkdir(parent, { recursive: true, mode: USER_ONLY });
  try {
    const unpacked = await unpackArchive({
      zipPath: UserPathValidator.validateUserPath(zipPath),
      member,
      plugin,
      folder: join(parent, "unpacked"),
      mostBytes: MOST_UNPACKED_BYTES,
    });
    if (!("source" in unpacked)) return { counts: [], isPart: true };
    return await count(toImportSource(unpacked.source), [parent]);
  } finally {
    await rm(parent, { recursive: true, force: true });
  }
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
      userId: "",
      vaultId: "",
      vaultPath: "",
      dbPath: "",
      tempDir: "",
      readablePaths,
      writablePaths: [],
      importSourcePath: "",
      externalResourcesPath: "",
    },
  });
