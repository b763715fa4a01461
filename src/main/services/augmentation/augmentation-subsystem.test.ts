import { existsSync, readdirSync } from "node:fs";
import { join } from "node:path";
import { expect, it, vi } from "vitest";
import { NotesRunner } from "./testing/notes-operation.ts";
import { openVaults } from "./testing/open-vaults.ts";

it("derives data from each import, and leaves nothing of its work behind", async () => {
  const runner = new NotesRunner();
  const { start, importNotes, addDatastore, dataPath } = await openVaults(runner);
  addDatastore("letters");
  const { listJobs } = await start();
  const { tempDbPath } = importNotes("letters", ["a", "b"]);
  await vi.waitFor(async () => expect(await listJobs()).toMatchObject([{ status: "completed" }]));
  expect(runner.derived).toEqual(["a", "b"]);
  await vi.waitFor(() => expect(existsSync(tempDbPath)).toBe(false));
  expect(readdirSync(join(dataPath, "augmentation"))).toEqual([]);
});
