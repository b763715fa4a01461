import { readdirSync, type StatsFs, statfsSync } from "node:fs";
import { join } from "node:path";
import { expect, it, onTestFinished, vi } from "vitest";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import { runResourcePreflight } from "./resource-preflight.ts";

vi.mock("node:fs", async (load) => {
  const fs = await load<typeof import("node:fs")>();
  return { ...fs, statfsSync: vi.fn(fs.statfsSync) };
});

it("leaves nothing behind where files can be stored", async () => {
  const folders = { newEventDir: join(tempFolder(), "events/1/resources"), scratchDir: tempFolder() };
  await runResourcePreflight(folders);
  expect([readdirSync(folders.newEventDir), readdirSync(folders.scratchDir)]).toEqual([[], []]);
});

it("names the folder that can't be written to", async () => {
  const newEventDir = tempFolder();
  const scratchDir = join(tempFolder(), "scratch");
  const refuse = (code: string) => ({
    rename: () => Promise.reject(Object.assign(new Error(`${code}: no`), { code })),
  });
  await expect(runResourcePreflight({ newEventDir, scratchDir }, refuse("EXDEV"))).rejects.toMatchObject({
    name: "PreflightCrossVolumeError",
    message: `Preflight cross-volume probe failed: rename from "${scratchDir}" to "${newEventDir}" returned EXDEV. Cross-volume vaults are unsupported; move the vault to a single-volume location with write access and retry. (underlying: EXDEV: no)`,
  });
  await expect(runResourcePreflight({ newEventDir, scratchDir }, refuse("EACCES"))).rejects.toMatchObject({
    name: "PreflightPermissionError",
    path: newEventDir,
    message: `Preflight permission probe failed at "${newEventDir}": cannot write to the resource directory. Move the vault to a location with write access and retry the import. (underlying: EACCES: no)`,
  });
  await expect(runResourcePreflight({ newEventDir, scratchDir }, refuse("EIO"))).rejects.toThrow("EIO: no");
  expect([readdirSync(newEventDir), readdirSync(scratchDir)]).toEqual([[], []]);
});

it("adds up what is to be written to one drive", async () => {
  vi.mocked(statfsSync).mockReturnValue({ blocks: 9, bavail: 100, bsize: 1 } as StatsFs);
  onTestFinished(() => void vi.mocked(statfsSync).mockReset());
  const newEventDir = tempFolder();
  const scratchDir = tempFolder();
  const preflight = (...sizes: number[]) =>
    runResourcePreflight({
      newEventDir,
      scratchDir,
      measureNeeds: async () => sizes.map((bytes) => ({ folder: tempFolder(), bytes })),
    });
  await preflight(60, 40);
  await expect(preflight(60, 41)).rejects.toMatchObject({ name: "NoRoomError" });
});
