/*
 * Runs the manager of temporary databases against real SQLite files in throwaway folders and
 * checks how it registers, closes and deletes them. Failures come from single calls made to
 * reject, or from a file removed beforehand. Each test gets a manager of its own, whose databases
 * are closed when the test ends.
 */
import { existsSync, mkdirSync, statSync } from "node:fs";
import { chmod, rm } from "node:fs/promises";
import { join } from "node:path";
import { expect, it, onTestFinished, vi } from "vitest";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import { TempDbManager } from "./temp-db-manager.ts";

// Keeps the real functions but lets a single call be replaced, as the last test does with `chmod`.
vi.mock("node:fs/promises", { spy: true });

function openManager(): TempDbManager {
  const manager = new TempDbManager({ tempDir: join(tempFolder(), "imports") });
  onTestFinished(() => manager.closeAll());
  return manager;
}

it("keeps one database for an import, in a new file each time", async () => {
  const manager = openManager();
  // `create` registers the import before its first await, so the second call already fails while
  // the first is still making the folder.
  const [first, second] = await Promise.allSettled([manager.create("a"), manager.create("a")]);
  expect(second).toMatchObject({ reason: { message: "Temp database already exists for import: a" } });
  const database = manager.get("a")!;
  expect(first).toMatchObject({ value: database });
  expect(database.dbPath).toMatch(/import-a-[0-9a-f]{8}\.sqlite$/);

  await manager.close("a");
  await manager.close("a");
  expect(existsSync(database.dbPath)).toBe(false);
  expect((await manager.create("a")).dbPath).not.toBe(database.dbPath);
});

it("leaves the file when asked to, and gets over one that is gone", async () => {
  const warn = vi.spyOn(console, "warn").mockReturnValue();
  const manager = openManager();
  const kept = await manager.create("kept");
  await manager.close("kept", false);
  expect(existsSync(kept.dbPath)).toBe(true);
  await expect(kept.execute("SELECT 1")).rejects.toThrow("Temp database not initialized");

  const { dbPath } = await manager.create("gone");
  await rm(dbPath);
  // The entry goes before the file does, so a failed `rm` leaves only a warning.
  await manager.close("gone");
  expect(manager.get("gone")).toBeUndefined();
  expect(warn).toHaveBeenCalledWith(`Failed to delete temp database: ${dbPath}`, expect.anything());
});

it("closes the others when one can't be closed, and keeps that one", async () => {
  const manager = openManager();
  const stuck = await manager.create("stuck");
  const other = await manager.create("other");
  // Only the first close fails; the cleanup of `openManager` then closes it after all.
  vi.spyOn(stuck, "close").mockRejectedValueOnce(new Error("busy"));
  await expect(manager.closeAll()).rejects.toThrow("busy");
  expect(manager.get("stuck")).toBe(stuck);
  expect(existsSync(other.dbPath)).toBe(false);
});

it.skipIf(process.platform === "win32")(
  "closes its folder to other users, also one that was open",
  async () => {
    const tempDir = join(tempFolder(), "imports");
    // `mkdir` leaves the rights of an existing folder alone, so 0o700 can only come from the
    // `chmod` that follows it.
    mkdirSync(tempDir, { mode: 0o755 });
    const manager = new TempDbManager({ tempDir });
    onTestFinished(() => manager.closeAll());
    await manager.create("a");
    expect(statSync(tempDir).mode & 0o777).toBe(0o700);
  },
);

it("works on drives that know no rights of files", async () => {
  vi.mocked(chmod).mockRejectedValueOnce(new Error("EPERM: operation not permitted"));
  const { dbPath } = await openManager().create("a");
  expect(existsSync(dbPath)).toBe(true);
});
