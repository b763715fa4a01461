import { spawnSync } from "node:child_process";
import { cpSync, existsSync, mkdtempSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { vi } from "vitest";
import { WorkerDbClient } from "../../../../database/worker/worker-db-client.ts";
import { faultInjector } from "../../packages/fault-injector.ts";
import type { NotesVault } from "./notes-import.ts";

/** Folders by the points at which they were copied: fault points, and the begin of SQL statements. */
export type CrashImages = ReadonlyMap<string, string>;

/**
 * Imports into a vault and copies its folder, each time that the import comes to one of the points for the first time.
 * A copy holds what would be left if the process were killed there.
 */
export async function takeCrashImages(
  vault: NotesVault,
  points: readonly string[],
  datastoreId: string,
  runImport: () => Promise<unknown>,
): Promise<CrashImages> {
  const images = new Map<string, string>();
  const pass = (text: string) => {
    const point = points.find((each) => text.startsWith(each));
    if (point === undefined || images.has(point)) return;
    const image = mkdtempSync(`${vault.folder}-`);
    cpSync(vault.folder, image, { recursive: true });
    giveLockToDeadProcess(join(image, "datastores", datastoreId, ".import-writer.lock"));
    images.set(point, image);
  };
  const { execute } = WorkerDbClient.prototype;
  const spies = [
    vi.spyOn(faultInjector, "maybeThrow").mockImplementation(pass),
    vi.spyOn(WorkerDbClient.prototype, "execute").mockImplementation(function (
      this: WorkerDbClient,
      sql,
      args,
    ) {
      pass(sql);
      return execute.call(this, sql, args);
    }),
  ];
  try {
    await runImport();
  } finally {
    for (const spy of spies) spy.mockRestore();
  }
  const missed = points.filter((point) => !images.has(point));
  if (missed.length > 0) throw new Error(`The import never came to ${missed.join(", ")}`);
  return images;
}

function giveLockToDeadProcess(lockPath: string): void {
  if (!existsSync(lockPath)) return;
  const { pid } = spawnSync(process.execPath, ["--version"]);
  writeFileSync(lockPath, JSON.stringify({ ...JSON.parse(readFileSync(lockPath, "utf8")), pid }));
}
