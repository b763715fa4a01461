import { spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync, mkdtempSync, rmSync, symlinkSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, it, onTestFinished } from "vitest";
import { waitForPreviousBrowser } from "./previous-browser.ts";

it.skipIf(process.platform === "win32")("waits for a browser that still writes to the profile", async () => {
  const profile = mkdtempSync(join(tmpdir(), "kestrune-profile-"));
  onTestFinished(() => rmSync(profile, { recursive: true, force: true }));
  const lastWrite = join(profile, "written");
  const writesLate = `console.log("up"); setTimeout(() => fs.writeFileSync(${JSON.stringify(lastWrite)}, ""), 300)`;
  const browser = spawn(process.execPath, ["-e", writesLate, "--", `--user-data-dir=${profile}`]);
  await once(browser.stdout, "data");
  symlinkSync(`host-${browser.pid}`, join(profile, "SingletonLock"));
  await waitForPreviousBrowser(profile);
  expect(existsSync(lastWrite)).toBe(true);
});
