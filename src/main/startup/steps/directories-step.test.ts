/*
 * Runs the step twice on an empty temporary folder, to which the environment variables point, and
 * looks at what lies on disk. The first run must create the whole tree, the second must change
 * nothing.
 */
import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { tempFolder } from "../../libs/testing/temp-folder.ts";
import { FileSystemInterface } from "../../window/files/file-system-interface.ts";
import { DirectoriesStep } from "./directories-step.ts";

const logger = { debug: vi.fn(), info: vi.fn(), warn: vi.fn(), error: vi.fn() };
let userData: string;

beforeEach(() => {
  vi.clearAllMocks();
  userData = tempFolder();
  vi.stubEnv("TEST_HARNESS", "true");
  vi.stubEnv("TEST_DATA_PATH", userData);
});
afterEach(() => void vi.unstubAllEnvs());

it("creates what is missing and leaves the rest alone", async () => {
  const step = new DirectoriesStep(new FileSystemInterface(), logger);
  await step.run();
  const config = join(userData, "config");
  const entries = readdirSync(config, { recursive: true }).sort();
  expect(entries).toEqual([
    "database",
    "help",
    "help/exports",
    "logs",
    "logs/telemetry",
    "merge",
    "sourceData",
    "temp",
    "windows.json",
  ]);
  // One entry for each thing created: the eight folders listed above, the config folder that holds
  // them, and windows.json.
  expect(logger.info).toHaveBeenCalledTimes(10);

  const places = join(config, "windows.json");
  expect(readFileSync(places, "utf8")).toBe("{}");
  // Content other than the initial record shows whether the second run writes the file anew.
  writeFileSync(places, '{"main":1}');
  await step.run();
  expect(readFileSync(places, "utf8")).toBe('{"main":1}');
  expect(logger.info).toHaveBeenCalledTimes(10);
});
