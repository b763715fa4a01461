import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { expect, it, onTestFinished, vi } from "vitest";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import { chooseTemporaryFolder } from "./choose-temporary-folder.ts";

it.skipIf(process.platform === "win32")("gives each user of the machine a folder that he can use", () => {
  const shared = tempFolder();
  vi.stubEnv("TMPDIR", shared);
  onTestFinished(() => void vi.unstubAllEnvs());
  const usual = join(shared, "kestrune-imports");
  expect(chooseTemporaryFolder()).toBe(usual);
  mkdirSync(usual);
  expect(chooseTemporaryFolder()).toBe(usual);
  const somebodyElse = vi.spyOn(process as { getuid(): number }, "getuid").mockReturnValue(4711);
  onTestFinished(() => somebodyElse.mockRestore());
  expect(chooseTemporaryFolder()).toBe(`${usual}-4711`);
});
