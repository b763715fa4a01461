/*
 * Turns a list of chosen files into the source and context that the Evernote scan expects, and
 * returns the report of that scan. The number of paths decides the form of the source.
 */
import { basename } from "node:path";
import type { SourceInventoryReport } from "../../shared/imports/source-inventory.ts";
import { CancellationToken } from "../main/features/import-v2/framework/cancellation-token.ts";
import { scanSourceInventory } from "../main/features/import-v2/plugins/evernote/inventory/scan-source-inventory.ts";
import { WorkerFsApi } from "../main/filesystem/worker/worker-fs-api.ts";

export interface SourceInventoryTask {
  /** Of the chosen files. */
  readonly paths: readonly string[];
  /** Of each file. */
  readonly maxBytesRead: number;
}

/** Counts what exports of Evernote hold that somebody may want to import. */
export default function sourceInventoryWorker({
  paths,
  maxBytesRead,
}: SourceInventoryTask): Promise<SourceInventoryReport> {
  // The file access is told of the chosen files as the only readable ones and of no writable ones,
  // since counting needs no more.
  const executionContext = {
    ...{ userId: "", vaultId: "", vaultPath: "", dbPath: "", tempDir: "" },
    ...{ readablePaths: paths, writablePaths: [], importSourcePath: "", externalResourcesPath: "" },
  };
  // Sizes are not looked up here, so 0 stands for each file whatever it holds.
  const files = paths.map((path) => ({ path, name: basename(path), size: 0 }));
  const [only, ...others] = files;
  // One path gives a source of type `file` with the path and name on the source itself. Two paths,
  // or none, give type `files` with a list, which is empty for none.
  const source =
    only && others.length === 0 ? ({ type: "file", ...only } as const) : ({ type: "files", files } as const);
  return scanSourceInventory(
    { source },
    {
      cancellationToken: new CancellationToken(),
      fsApi: new WorkerFsApi({ executionContext }),
      limits: { maxBytesRead },
    },
  );
}
