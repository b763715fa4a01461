/*
 * Checks both outcomes, staying and moving, and is skipped where there is no file system in memory
 * to serve as the other volume.
 */
import { existsSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, it, vi } from "vitest";
import { tempFolder } from "../../libs/testing/temp-folder.ts";
import { moveTemporaryFiles } from "./move-temporary-files.ts";

const MEMORY_FILE_SYSTEM = "/dev/shm";

it.skipIf(!existsSync(MEMORY_FILE_SYSTEM))("keeps temporary files on the volume of the user's data", () => {
  const userData = tempFolder();
  const usual = tmpdir();
  moveTemporaryFiles(userData);
  expect(tmpdir()).toBe(usual);

  vi.stubEnv("TMPDIR", MEMORY_FILE_SYSTEM);
  moveTemporaryFiles(userData);
  // Node's tmpdir reads the environment at each call, so it shows the change at once.
  expect(tmpdir()).toBe(join(userData, "config/temp"));
  expect(existsSync(tmpdir())).toBe(true);
  // Also undoes what the function itself wrote to TMPDIR.
  vi.unstubAllEnvs();
});
