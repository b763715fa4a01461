/*
 * Runs the cleanup twice over a real folder: at the present time, when the file must survive, and
 * with the clock eight days on, one more than the lifetime, when file and link must go but the
 * link's target stay.
 */
import { existsSync, mkdirSync, symlinkSync, utimesSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it, onTestFinished, vi } from "vitest";
import { tempFolder } from "../../libs/testing/temp-folder.ts";
import { removeForgottenFiles } from "./remove-forgotten-files.ts";

it("deletes what nobody has touched for a week, but not what a link leads to", async () => {
  const folder = tempFolder();
  const kept = join(tempFolder(), "kept");
  const forgotten = join(folder, "imports/photos/forgotten");
  mkdirSync(join(folder, "imports/photos"), { recursive: true });
  writeFileSync(kept, "");
  writeFileSync(forgotten, "");
  // Dating the file back to 1970 must not be enough to get it deleted, as the first run shows.
  utimesSync(forgotten, 0, 0);
  symlinkSync(join(kept, ".."), join(folder, "link"));
  await removeForgottenFiles(folder);
  expect(existsSync(forgotten)).toBe(true);

  // Only `Date` is faked, so real timers keep running.
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 8 * 24 * 60 * 60_000 });
  onTestFinished(() => void vi.useRealTimers());
  await removeForgottenFiles(folder);
  expect([forgotten, join(folder, "link"), kept].map(existsSync)).toEqual([false, false, true]);
  // A folder that doesn't exist must not make the call reject.
  await removeForgottenFiles(join(folder, "none"));
});
