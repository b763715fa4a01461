// From the start of the process to the first words in the main window, against the browser alone with one line of text.
//   npm run bench start [VAULTS]
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdirSync, readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import type { Page } from "puppeteer-core";
import { bootstrapInfrastructure } from "../src/main/startup/bootstrap/bootstrap-infrastructure.ts";
import { provideTestShell } from "../src/main/startup/bootstrap/testing/test-shell.ts";
import { browserFlags } from "../src/shell/browser/browser-flags.ts";
import { findBrowser } from "../src/shell/browser/find-browser.ts";
import { Application } from "../tests/support/application.ts";
import { connectBrowser, forgetPort } from "../tests/support/connect-browser.ts";
import { Display } from "../tests/support/display.ts";
import { makeTemporaryFolder } from "./support/temporary-folder.ts";

/**
 * The numbering in createVaults begins at 2, so the default of 1 adds no vault there and 4 adds
 * three.
 */
const VAULTS = Number(process.argv[2] ?? 1);
/**
 * An odd number leaves one middle value: of nine sorted results, median takes index 4, the fifth
 * smallest.
 */
const ROUNDS = 9;
const LARGEST_RATIO = 2.8;
const PARTS_SHOWN = 15;
// Whoever connects earlier slows the start down.
const PAINTED_WITHIN_MS = 3_000;
/**
 * Taken out for the browser alone: it is reached through a port instead of a pipe, and without a
 * startup window there would be no page to read the paint from.
 */
const FLAGS_OF_SHELL = ["--remote-debugging-pipe", "--no-startup-window"];

const folder = makeTemporaryFolder();
const userDataFolder = join(folder, "user-data");
const profile = join(folder, "profile");
/**
 * Without a display the application gets no name for one and the browser runs headless.
 */
const display = Display.isInstalled ? await Display.start() : undefined;
try {
  await createVaults();
  // The results of these two starts are dropped, so the work of a first start, such as filling an
  // empty profile, stays out of the rounds.
  await startApplication();
  await startBrowser();
  // Both of a round meet the same load of the machine, so each round gives a ratio of its own.
  const rounds: { browserMs: number; applicationMs: number }[] = [];
  for (let round = 0; round < ROUNDS; round += 1) {
    // The properties are evaluated in order, so the browser has exited before the application
    // starts and the two don't compete.
    rounds.push({ browserMs: await startBrowser(), applicationMs: await startApplication() });
  }
  const browserMs = median(rounds.map((round) => round.browserMs));
  const applicationMs = median(rounds.map((round) => round.applicationMs));
  console.log(`painted after: application ${applicationMs} ms, browser alone ${browserMs} ms`);
  // The median of the ratios, not the ratio of the medians. Browser 100, 200, 400 and application
  // 200, 300, 1000 give ratios 2, 1.5 and 2.5, so 2, while the medians alone would give 300 / 200
  // = 1.5.
  const ratio = median(rounds.map((round) => round.applicationMs / round.browserMs));
  console.log(`ratio ${ratio.toFixed(2)} (at most ${LARGEST_RATIO})`);
  printLargestParts();
} finally {
  display?.stop();
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
}

async function createVaults(): Promise<void> {
  mkdirSync(join(userDataFolder, "config/database"), { recursive: true });
  const options = provideTestShell(userDataFolder);
  const { database, filesystem, firstLaunch } = await bootstrapInfrastructure(options);
  for (let number = 2; number <= VAULTS; number += 1) {
    await filesystem.vaultService.createVault(firstLaunch.defaultUser!.id, `Vault ${number}`);
  }
  // The application opens the same databases next, from another process, so these connections are
  // closed first.
  await database.connectionManager.closeAllConnections();
  database.quotaEnforcer.destroy();
}

async function startApplication(): Promise<number> {
  // Wall clock time, because the page reports its paint in the same terms. The pause before
  // connecting doesn't count: started at 10,000, painted at 10,850 and read at 13,100 still gives
  // 850.
  const startedAt = Date.now();
  const application = new Application({ userDataFolder, display: display?.name });
  try {
    await sleep(PAINTED_WITHIN_MS);
    const paintedAt = await timeOfPaint(await application.mainPage());
    application.process.kill("SIGTERM");
    // The next start uses the same data folder, so this process has to be gone before the result
    // is returned.
    await application.ended;
    return paintedAt - startedAt;
  } finally {
    await application.stop();
  }
}

async function startBrowser(): Promise<number> {
  const isHeadless = display === undefined;
  const flags = browserFlags({ profileFolder: profile, originPort: 1, isHeadless, debuggingPort: "0" });
  // Every start shares the profile but gets a new port, as port 0 lets the browser choose one; the
  // old port is therefore dropped before the spawn.
  forgetPort(profile);
  const startedAt = Date.now();
  const browserProcess = spawn(
    findBrowser(),
    [...flags.filter((flag) => !FLAGS_OF_SHELL.includes(flag)), "data:text/html,Kestrune"],
    { env: { ...process.env, DISPLAY: display?.name }, stdio: "ignore" },
  );
  // Listening starts before the browser is closed, since an exit that came earlier than the
  // listener would be waited for in vain.
  const ended = once(browserProcess, "exit");
  await sleep(PAINTED_WITHIN_MS);
  const browser = await connectBrowser(profile);
  const paintedAt = await timeOfPaint((await browser.pages())[0]!);
  await browser.close();
  await ended;
  return paintedAt - startedAt;
}

/** When there was something to read, in milliseconds since the epoch: the first paint is that of an empty window. */
function timeOfPaint(page: Page): Promise<number> {
  // The function runs inside the page and can use nothing from this module. With buffered set, the
  // observer also gets a paint from before it was created; a later one is simply waited for.
  return page.evaluate(async () => {
    const paint = await new Promise<PerformanceEntry>((resolve) => {
      new PerformanceObserver((list) => {
        const [firstWords] = list.getEntriesByName("first-contentful-paint");
        if (firstWords) resolve(firstWords);
      }).observe({ type: "paint", buffered: true });
    });
    return Math.round(performance.timeOrigin + paint.startTime);
  });
}

/** What the start loads, in kilobytes: whatever the first window doesn't need can be imported where it is first used. */
function printLargestParts(): void {
  const list = join(import.meta.dirname, "../dist/main/loaded-at-start.json");
  const { bytes } = JSON.parse(readFileSync(list, "utf8")) as { bytes: Record<string, number> };
  const parts = Object.entries(bytes).sort(([, a], [, b]) => b - a);
  // The total covers all parts, not just those listed below it.
  const total = parts.reduce((sum, [, size]) => sum + size, 0);
  console.log(`loaded at start: ${Math.round(total / 1000)} kB, most of it from`);
  for (const [part, size] of parts.slice(0, PARTS_SHOWN)) {
    console.log(`${String(Math.round(size / 1000)).padStart(6)} ${part}`);
  }
}

/**
 * Sorts a copy, so the caller's order stays. An even count yields the upper of the two middle
 * values, and an empty list yields undefined despite the type.
 */
function median(values: readonly number[]): number {
  return values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)]!;
}
