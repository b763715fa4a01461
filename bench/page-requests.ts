// A page's requests, one after another: through the application's bridge, and through a bare binding of the same page.
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { CDPSession } from "puppeteer-core";
import { BrowserProcess } from "../src/shell/browser/browser-process.ts";
import { HelperExtension } from "../src/shell/browser/helper-extension.ts";
import { OriginServer } from "../src/shell/browser/origin-server.ts";
import { Schemes } from "../src/shell/browser/schemes.ts";
import { BrowserWindows } from "../src/shell/windows/browser-windows.ts";
import { Requests } from "../src/shell/windows/requests.ts";

const ROUNDS = 15;
const REQUESTS = 300;

// This comes before the browser starts, because a child process by default inherits the
// environment as it is at that moment.
delete process.env.DISPLAY;
const folder = mkdtempSync(join(tmpdir(), "kestrune-bench-"));
mkdirSync(join(folder, "pages"));
writeFileSync(join(folder, "pages/index.html"), "<!doctype html><title>bench</title>");

/**
 * The order below follows what each part needs: the server listens before the browser is given it
 * as its origin, the helper is installed into the running browser, and the windows need all of
 * them.
 */
const server = new OriginServer({ schemes: new Schemes(), pageFolder: join(folder, "pages") });
await server.listen();
const browser = await BrowserProcess.start({ userDataFolder: folder, origin: server, isPackaged: false });
const helper = await HelperExtension.install(browser);
const requests = new Requests();
const windows = await BrowserWindows.open({ process: browser, helper, server, requests, logger: console });

requests.handle("bench:add", (_event, { a, b }: { a: number; b: number }) => ({ sum: a + b }));
const { page } = await windows.create({ page: { bridgeScript: "application" } });
await page.load(`kestrune://local/${folder}/pages/index.html`);
/**
 * The binding's functions are globals of the loaded document, and a later navigation would discard
 * them. So this waits until the page has loaded.
 */
const bare = await openBareBinding();

/**
 * Both ways run the same timing loop in the same page and differ in what carries the request and
 * its answer.
 */
const runBridge = () => time((script) => page.run(script), `kestrune.request("bench:add", { a: 1, b: 2 })`);
const runBare = () => time((script) => evaluate(bare, script), "ask()");
// The results of these first runs are dropped, so connecting and compiling don't count in the
// first round.
await runBridge();
await runBare();
// Both of a round meet the same load of the machine, so each round gives a ratio of its own.
const rounds: { bareMs: number; bridgeMs: number }[] = [];
for (let round = 0; round < ROUNDS; round += 1) {
  rounds.push({ bareMs: await runBare(), bridgeMs: await runBridge() });
}
// The browser goes first, since it uses the server and keeps its user data in the folder that is
// deleted last.
await browser.close();
await server.close();
rmSync(folder, { recursive: true, force: true });

const bridgeMs = median(rounds.map((round) => round.bridgeMs));
const bareMs = median(rounds.map((round) => round.bareMs));
console.log(`a request: bridge ${bridgeMs.toFixed(2)} ms, bare binding ${bareMs.toFixed(2)} ms`);
// This is the median of the rounds' ratios, not the ratio of the two medians above. For bare times
// 1, 2, 4 and bridge times 3, 2, 8 the ratios are 3, 1, 2 with median 2, whereas the medians 3 and
// 2 would give 1.5.
console.log(`ratio ${median(rounds.map((round) => round.bridgeMs / round.bareMs)).toFixed(2)} (at most 1.5)`);

/**
 * Builds the shortest round trip over the same protocol: the page calls post, the event arrives
 * here, and a second evaluation calls answer in the page, which resolves the promise that ask
 * returned.
 */
async function openBareBinding(): Promise<CDPSession> {
  const target = browser.browser.targets().find((each) => each.type() === "page");
  const session = await target!.createCDPSession();
  session.on("Runtime.bindingCalled", () => {
    // The answer is fixed and the payload isn't read, so the time is almost all transport. A
    // rejected send, as when the session has closed, is ignored.
    session.send("Runtime.evaluate", { expression: `answer('{"sum":3}')` }).catch(() => {});
  });
  // The session reports calls of a binding only while its Runtime domain is enabled.
  await session.send("Runtime.enable");
  await session.send("Runtime.addBinding", { name: "post" });
  // There is a single answer variable, so requests must follow one another. A second ask before
  // the reply would replace it and leave the first promise pending for good.
  await evaluate(
    session,
    `var answer, ask = () => new Promise((resolve) => {
      answer = (text) => resolve(JSON.parse(text));
      post(JSON.stringify({ a: 1, b: 2 }));
    }); 0`,
  );
  return session;
}

async function evaluate(session: CDPSession, expression: string): Promise<unknown> {
  // The first option waits until the script's promise settles, and the second sends back its value
  // instead of a reference to an object in the page.
  const options = { expression, awaitPromise: true, returnByValue: true };
  return (await session.send("Runtime.evaluate", options)).result.value;
}

/** The milliseconds that one request takes, as the page sees it. */
async function time(run: (script: string) => Promise<unknown>, request: string): Promise<number> {
  // The clock and the loop run inside the page, so the trip that starts the script isn't counted.
  // If 300 requests take 600 ms, the result is 2 ms.
  const milliseconds = await run(`(async () => {
    const startedAt = performance.now();
    for (let left = ${REQUESTS}; left > 0; left--) await ${request};
    return (performance.now() - startedAt) / ${REQUESTS};
  })()`);
  return Number(milliseconds);
}

function median(values: readonly number[]): number {
  // Sorting a copy leaves the caller's list in order. Of 15 values, this takes the one at index 7;
  // for an even count it takes the upper of the middle two.
  return values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)]!;
}
