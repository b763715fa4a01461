// From the start of the process to the first painted content: the application with ten vaults that are up to date,
// and a bare browser with one line of text.
//   npm run bench startup [ENTRY]
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdirSync, mkdtempSync, rmSync } from "node:fs";
import { createServer } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout } from "node:timers/promises";
import puppeteer, { type Target } from "puppeteer-core";
import { bootstrapInfrastructure } from "../src/main/startup/bootstrap/bootstrap-infrastructure.ts";
import { provideTestShell } from "../src/main/startup/bootstrap/testing/test-shell.ts";
import { findBrowser } from "../src/shell/browser/find-browser.ts";

/**
 * Handed to Node as it stands, so a relative entry is resolved against the working directory.
 */
const ENTRY = process.argv[2] ?? "src/main/main.ts";
const ROUNDS = 9;
const VAULTS = 10;

const folder = mkdtempSync(join(tmpdir(), "kestrune-bench-"));
const userData = join(folder, "data");
try {
  await addVaults();
  // The first start creates the vaults' databases and both browser profiles.
  await startApplication();
  await startBareBrowser();
  // Both of a round meet the same load of the machine, so each round gives a ratio of its own.
  const rounds: { bareMs: number; applicationMs: number }[] = [];
  for (let round = 0; round < ROUNDS; round += 1) {
    // One after the other: timeToPaint returns only when its process has exited, so the
    // application never starts beside a running bare browser.
    rounds.push({ bareMs: await startBareBrowser(), applicationMs: await startApplication() });
  }
  const applicationMs = median(rounds.map((round) => round.applicationMs));
  const bareMs = median(rounds.map((round) => round.bareMs));
  console.log(
    `painted after: application ${Math.round(applicationMs)} ms, bare browser ${Math.round(bareMs)} ms`,
  );
  // Each round is divided before the median is taken, so a round in which the machine was slow for
  // both hardly moves the result.
  const ratio = median(rounds.map((round) => round.applicationMs / round.bareMs));
  console.log(`ratio ${ratio.toFixed(2)} (at most 2.5)`);
} finally {
  rmSync(folder, { recursive: true, force: true });
}

async function addVaults(): Promise<void> {
  mkdirSync(join(userData, "config/database"), { recursive: true });
  const { database, filesystem, firstLaunch } = await bootstrapInfrastructure(provideTestShell(userData));
  // Numbers 2 to 10 make nine vaults, beside the one that belongs to the first launch.
  for (let number = 2; number <= VAULTS; number += 1) {
    await filesystem.vaultService.createVault(firstLaunch.defaultUser!.id, `Vault ${number}`);
  }
  await database.connectionManager.closeAllConnections();
  database.quotaEnforcer.destroy();
}

async function startApplication(): Promise<number> {
  // The port is chosen beforehand because both sides need it: the process to listen on,
  // timeToPaint to connect to.
  const port = await findFreePort();
  const environment = {
    KESTRUNE_E2E: "1",
    KESTRUNE_E2E_USER_DATA_DIR: userData,
    KESTRUNE_E2E_DEBUGGING_PORT: String(port),
  };
  return timeToPaint(port, "main_window", () =>
    spawn(process.execPath, [ENTRY], { env: { ...process.env, ...environment }, stdio: "ignore" }),
  );
}

async function startBareBrowser(): Promise<number> {
  const port = await findFreePort();
  // Without a DISPLAY there is no window, hence headless. Chromium refuses to run as root with its
  // sandbox, and getuid doesn't exist on Windows, hence the optional call.
  const flags = [
    `--user-data-dir=${join(folder, "bare")}`,
    `--remote-debugging-port=${port}`,
    "--no-first-run",
    ...(process.env.DISPLAY ? [] : ["--headless=new"]),
    ...(process.getuid?.() === 0 ? ["--no-sandbox"] : []),
  ];
  return timeToPaint(port, "data:", () =>
    spawn(findBrowser(), [...flags, "data:text/html,<p>Kestrune</p>"], { stdio: "ignore" }),
  );
}

/**
 * Takes a function instead of a process, so that the clock is read before the spawn. Connecting
 * and reading are repeated until they succeed; the delay of these tries isn't in the result,
 * because the page itself recorded when it painted.
 */
async function timeToPaint(port: number, address: string, start: () => ChildProcess): Promise<number> {
  const startedAt = Date.now();
  const child = start();
  try {
    const browser = await untilItWorks(() =>
      puppeteer.connect({ browserURL: `http://127.0.0.1:${port}`, defaultViewport: null }),
    );
    // Also finds a page that is open already. The address tells the wanted page from others the
    // browser may have.
    const target = await browser.waitForTarget(
      (each) => each.type() === "page" && each.url().includes(address),
    );
    // The address is known before its document is.
    const paintedAt = await untilItWorks(() => readPaintTime(target));
    // Only lets go of the browser; the process is ended below, whether the measurement succeeded
    // or not.
    await browser.disconnect();
    return paintedAt - startedAt;
  } finally {
    child.kill();
    // The next start uses the same profile and data, so it must not begin before this process is
    // gone.
    await once(child, "exit");
  }
}

/**
 * Before the first paint the list of entries is empty and reading startTime throws inside the
 * page. The protocol reports that as exceptionDetails rather than rejecting, so it is turned into
 * an error here, which makes untilItWorks try again.
 */
async function readPaintTime(target: Target): Promise<number> {
  const session = await target.createCDPSession();
  const expression = `performance.timeOrigin + performance.getEntriesByName("first-contentful-paint")[0].startTime`;
  const { result, exceptionDetails } = await session.send("Runtime.evaluate", {
    expression,
    returnByValue: true,
  });
  // Detached before the check, so that failed tries don't leave sessions behind.
  await session.detach();
  if (exceptionDetails) throw new Error("Nothing is painted yet.");
  return result.value;
}

/**
 * Swallows each error and tries again after 50 ms, with no limit on the number of tries.
 */
async function untilItWorks<Result>(work: () => Promise<Result>): Promise<Result> {
  for (;;) {
    try {
      // The await matters: without it a rejection would pass by the catch and reach the caller.
      return await work();
    } catch {
      await setTimeout(50);
    }
  }
}

/**
 * Listening on port 0 makes the system pick a free port. It is read before the server closes,
 * since a closed server has no address.
 */
async function findFreePort(): Promise<number> {
  const server = createServer().listen(0, "127.0.0.1");
  await once(server, "listening");
  const { port } = server.address() as { port: number };
  server.close();
  return port;
}

function median(values: readonly number[]): number {
  return values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)]!;
}
