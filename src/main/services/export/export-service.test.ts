/*
 * Runs the export service on a vault in a temporary folder and checks how exports end: refused,
 * failed, cancelled, or without a vault to read. The last test leaves the service out and calls
 * the pruning of old folders directly, with made-up ages.
 */
import { existsSync, mkdirSync, readdirSync, utimesSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { tempFolder } from "../../libs/testing/temp-folder.ts";
import { WORKING_DATABASE_FILENAME } from "./export-folder.ts";
import { ExportService, type ExportServiceConfig } from "./export-service.ts";
import { pruneExportTempDirs } from "./prune-export-temp-dirs.ts";
import { openExport } from "./testing/open-export.ts";

const silentLogger = { debug() {}, info() {}, warn() {}, error() {} };

async function openService(changes: Partial<ExportServiceConfig> = {}) {
  const { context, folder, dbPath } = await openExport();
  const tempDir = join(folder, "exports");
  const paths = { dbPath, vaultPath: folder, vaultId: "vault-1", tempDir };
  // The changes come last so that a test can replace a path, as the one without a vault does with
  // dbPath.
  const service = new ExportService({ ...paths, createLogger: () => silentLogger, ...changes });
  return { service, input: context.input, tempDir };
}

it("refuses formats that it doesn't know before anything is written", async () => {
  const { service, input, tempDir } = await openService();
  const result = await service.export({ ...input, targetFormat: "source" });
  expect(result).toMatchObject({ success: false, errors: [{ code: "UNSUPPORTED_EXPORT_FORMAT" }] });
  // The format is checked before the export's folder is made, so not even the parent folder
  // exists.
  expect(existsSync(tempDir)).toBe(false);
});

it("tells why an export failed, and leaves no private text behind", async () => {
  const { service, input, tempDir } = await openService();
  const run = service.export({ ...input, datastoreId: "gone" }, { exportId: "one" });
  // Works without waiting, because export registers the id before its first await.
  expect(service.getActiveExports()).toEqual(["one"]);
  const { success, errors } = await run;
  expect(success).toBe(false);
  expect(errors[0]).toMatchObject({ stage: "source-selection", message: "Datastore not found: gone" });
  expect(readdirSync(tempDir)).toEqual([]);
  expect(service.cancel("one")).toBe(false);
});

it("can be cancelled at once", async () => {
  const { service, input } = await openService();
  const run = service.export(input, { exportId: "one" });
  // This comes before the service has begun to listen to the token, so an early cancel must still
  // reach the thread.
  expect(service.cancel("one")).toBe(true);
  expect((await run).errors).toMatchObject([{ message: "Cancelled by user" }]);
});

it("fails without a vault, and puts nothing in its place", async () => {
  const dbPath = join(tempFolder(), "vault.db");
  const { service, input } = await openService({ dbPath });
  expect((await service.export(input)).errors).toMatchObject([{ stage: "service", code: "EXPORT_FAILED" }]);
  expect(existsSync(dbPath)).toBe(false);
});

it("clears away what exports have left, but neither running ones nor what belongs to others", async () => {
  const root = tempFolder();
  const hour = 60 * 60;
  // In seconds, as utimesSync wants it; maxAgeMs below is in milliseconds.
  const now = Date.now() / 1000;
  const addFolder = (name: string, ageHours: number, ...files: string[]) => {
    mkdirSync(join(root, name));
    for (const file of files) writeFileSync(join(root, name, file), "");
    // Has to come after the files are written, since adding a file renews the folder's time.
    utimesSync(join(root, name), now, now - ageHours * hour);
  };
  addFolder("kept", 90, WORKING_DATABASE_FILENAME);
  addFolder("running", 80, WORKING_DATABASE_FILENAME, "in-use");
  addFolder("killed", 2.5, WORKING_DATABASE_FILENAME, "in-use");
  // The mark is fresh, but no process is expected to have this number.
  writeFileSync(join(root, "killed", "in-use"), "999999999");
  addFolder("photos", 70);
  addFolder("old", 60, WORKING_DATABASE_FILENAME);
  addFolder("older", 3, WORKING_DATABASE_FILENAME);
  addFolder("newer", 2, WORKING_DATABASE_FILENAME);
  const maxAgeMs = 48 * hour * 1000;
  // At 60 hours, old is past the limit of 48. The younger folders killed and older fall to the
  // limit of two. The folder photos stays because it holds no working database.
  await pruneExportTempDirs(root, { maxDirs: 2, maxAgeMs, preserveDir: join(root, "kept") });
  expect(readdirSync(root).sort()).toEqual(["kept", "newer", "photos", "running"]);
});
