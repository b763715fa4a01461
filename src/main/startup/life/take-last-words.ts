import { getPlatformShell } from "../../core/platform/platform-shell.ts";
import { withinTime } from "../../core/workers/within-time.ts";

const TIMEOUT_MS = 2_000;

/** Pages save what was written last when they are closed, and need the services for that. */
export function takeLastWords(): Promise<void> {
  const { windows } = getPlatformShell();
  return withinTime(TIMEOUT_MS, "Not all pages have said their last words in time", windows.takeLastWords());
}
