import { onTestFinished, vi } from "vitest";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";

/** Gives a test a data folder of its own. */
export function provideUserData(): void {
  vi.stubEnv("TEST_HARNESS", "true");
  vi.stubEnv("TEST_DATA_PATH", tempFolder());
  onTestFinished(() => void vi.unstubAllEnvs());
}
