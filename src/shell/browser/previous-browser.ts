import { execFileSync } from "node:child_process";
import { existsSync, readFileSync, readlinkSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";

const PATIENCE_MS = 5_000;

/**
 * When the application is killed, its browser lives on for a moment and still writes what its pages have stored.
 * Two browsers in one profile could destroy that.
 */
export async function waitForPreviousBrowser(profile: string): Promise<void> {
  const patienceEnds = performance.now() + PATIENCE_MS;
  const pid = ownerOf(profile);
  if (pid === undefined) {
    // On Windows this file lives exactly as long as the browser.
    while (existsSync(join(profile, "lockfile")) && performance.now() < patienceEnds) await sleep(50);
    return;
  }
  while (isBrowserOf(profile, pid)) {
    if (performance.now() > patienceEnds) process.kill(pid, "SIGKILL");
    await sleep(50);
  }
}

/** The browser names itself there as "<host>-<process id>", but not on Windows. */
function ownerOf(profile: string): number | undefined {
  try {
    return Number(readlinkSync(join(profile, "SingletonLock")).split("-").at(-1)) || undefined;
  } catch {
    return undefined;
  }
}

// The number may belong to another program by now.
function isBrowserOf(profile: string, pid: number): boolean {
  try {
    const commandLine =
      process.platform === "linux"
        ? readFileSync(`/proc/${pid}/cmdline`, "utf8")
        : execFileSync("ps", ["-p", String(pid), "-o", "command="], { encoding: "utf8" });
    return commandLine.includes(`--user-data-dir=${profile}`);
  } catch {
    return false;
  }
}
