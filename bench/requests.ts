// What a page and the main part tell each other, one after another: requests that a subsystem answers, and events
// that it publishes. Both go through all that lies between, and are compared with a bare binding of the same page.
import { mkdirSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { CDPSession } from "puppeteer-core";
import { z } from "zod";
import { DIContainer } from "../src/main/core/container/di-container.ts";
import { ServiceTokens } from "../src/main/core/container/service-tokens.ts";
import { CentralEventBus } from "../src/main/core/event-bus/central-event-bus.ts";
import { RendererRouter } from "../src/main/core/event-bus/renderer-router.ts";
import { OTelLoggerFactory } from "../src/main/core/logging/otel-logger-factory.ts";
import { providePlatformShell } from "../src/main/core/platform/platform-shell.ts";
import { SubSystemBaseClass } from "../src/main/interfaces/SubSystem/base/subsystem-base-class.ts";
import { IpcChannelBridge } from "../src/main/interfaces/SubSystem/bridge/ipc-channel-bridge.ts";
import { buildChannelConfig } from "../src/main/interfaces/SubSystem/channel-config/build-channel-config.ts";
import type { Shell } from "../src/shell/api/shell.ts";
import { BrowserProcess } from "../src/shell/browser/browser-process.ts";
import { HelperExtension } from "../src/shell/browser/helper-extension.ts";
import { OriginServer } from "../src/shell/browser/origin-server.ts";
import { Schemes } from "../src/shell/browser/schemes.ts";
import { BrowserWindows } from "../src/shell/windows/browser-windows.ts";
import { Requests } from "../src/shell/windows/requests.ts";
import { makeTemporaryFolder } from "./support/temporary-folder.ts";

const ROUNDS = 15;
/**
 * Each measurement sends this many messages one after another and reports the mean for one of
 * them.
 */
const MESSAGES = 300;
const ADD = "bench:add";
const TELL = "bench:tell";
const TOLD = "bench:told";

// The variable goes before the browser starts, so a browser process cannot inherit an X display
// from this one.
delete process.env.DISPLAY;
OTelLoggerFactory.setLogLevel("error");
const folder = makeTemporaryFolder();
mkdirSync(join(folder, "pages"));
writeFileSync(join(folder, "pages/index.html"), "<!doctype html><title>bench</title>");

/**
 * The order is fixed by what each step is given: the browser process needs the listening server,
 * the helper needs the browser, and the windows need all three.
 */
const server = new OriginServer({ schemes: new Schemes(), pageFolder: join(folder, "pages") });
await server.listen();
const browser = await BrowserProcess.start({ userDataFolder: folder, origin: server, isPackaged: false });
const helper = await HelperExtension.install(browser);
const requests = new Requests();
const windows = await BrowserWindows.open({ process: browser, helper, server, requests, logger: console });
const mainWindow = await windows.create({ page: { bridgeScript: "application" } });
await mainWindow.page.load(`kestrune://local/${folder}/pages/index.html`);
// The router is handed the main window, so the subsystem can only start once that window exists.
await startSubsystem();
/**
 * The binding's functions are globals of the loaded page. They are therefore set up after the
 * load, and loading the page again would remove them.
 */
const bare = await openBareBinding();

/**
 * Each entry measures MESSAGES round trips and gives the milliseconds for one. All of them run in
 * the same page and differ only in the way between it and this process.
 */
const run = {
  bare: () => time((script) => evaluate(bare, script), "ask()"),
  request: () => time((script) => mainWindow.page.run(script), `kestrune.request("${ADD}", { a: 1, b: 2 })`),
  // The page listens before it sends, so the event cannot slip past. It stops listening after the
  // first one, so the next round trip starts with a single listener of its own.
  event: () =>
    time(
      (script) => mainWindow.page.run(script),
      `new Promise((resolve) => {
        const stop = kestrune.on("${TOLD}", (event) => { stop(); resolve(event); });
        kestrune.send("${TELL}", { a: 1, b: 2 });
      })`,
    ),
};
// One pass of each kind is thrown away, so that first-time costs stay out of the rounds.
for (const measure of Object.values(run)) await measure();
// All of a round meet the same load of the machine, so each round gives ratios of its own.
const rounds: Record<keyof typeof run, number>[] = [];
for (let round = 0; round < ROUNDS; round += 1) {
  rounds.push({ bare: await run.bare(), request: await run.request(), event: await run.event() });
}
// The folder also holds the browser's user data, so the browser is closed before it is deleted.
await browser.close();
await server.close();
rmSync(folder, { recursive: true, force: true });

const medianOf = (kind: keyof typeof run) => median(rounds.map((round) => round[kind])).toFixed(2);
for (const kind of ["request", "event"] as const) {
  // The median is taken of the ratios, not of the times. With bare times 1, 2 and 4 and request
  // times 1.2, 2.6 and 4.4, the ratios 1.2, 1.3 and 1.1 give 1.2, whereas the medians 2.6 and 2
  // would give 1.3.
  const ratio = median(rounds.map((round) => round[kind] / round.bare));
  console.log(`${kind}: ${medianOf(kind)} ms, bare binding ${medianOf("bare")} ms`);
  console.log(`ratio ${ratio.toFixed(2)} (at most 1.5)`);
}
// Ends the process even if something started here still keeps the event loop busy.
process.exit();

async function startSubsystem(): Promise<void> {
  // The shell given here has nothing but `requests`. The cast hides that from the compiler, so
  // code that reaches for another part of the shell would find undefined.
  providePlatformShell({ requests } as unknown as Shell);
  const bus = new CentralEventBus();
  const single = { getMainWindow: () => mainWindow, getWindow: () => mainWindow };
  // The application holds events back when there are too many for its window; here each is awaited.
  const router = new RendererRouter(single, { enableBackpressure: false });
  bus.attachRouter(router);
  router.setRendererReady(true);
  const bridge = new IpcChannelBridge(requests, bus);
  // The subsystem's constructor gets only the bus and its configuration. The bridge is offered
  // through the container and therefore bound before the subsystem is made.
  DIContainer.getInstance().bind(ServiceTokens.IpcChannelBridge, bridge, { type: "singleton" });

  const numbers = z.object({ a: z.number(), b: z.number() });
  // Batching is off for the event, so that it is not kept back to travel with others. Requests and
  // their answers have schemas, whose checks belong to the way being measured.
  const channelConfig = buildChannelConfig((channels) =>
    channels
      .withEventChannel(TOLD, { rendererChannel: TOLD, priority: "high", batching: false, description: TOLD })
      .withDirectResponseChannel(ADD, {
        description: ADD,
        requestSchema: numbers,
        responseSchema: z.object({ sum: z.number() }),
      }),
  );
  const subsystem = new SubSystemBaseClass(bus, { subsystemName: "bench", channelConfig });
  await subsystem.initialize();
  subsystem.onIpcEvent(ADD, ({ a, b }) => ({ sum: a + b }));
  let count = 0;
  // The page's message arrives at `requests` directly, and the subsystem's event is the reply to
  // it. The count makes each event differ from the one before.
  requests.on(TELL, (_event, { a, b }: z.infer<typeof numbers>) => {
    count += 1;
    subsystem.publish(TOLD, { sum: a + b, count });
  });
}

/**
 * The baseline speaks the DevTools protocol without any layer between: the page calls `post`, this
 * process hears of it and evaluates `answer(...)` in the page. The answer is a fixed text, so
 * nothing is computed or checked here.
 */
async function openBareBinding(): Promise<CDPSession> {
  const target = browser.browser.targets().find((each) => each.type() === "page");
  const session = await target!.createCDPSession();
  session.on("Runtime.bindingCalled", () => {
    session.send("Runtime.evaluate", { expression: `answer('{"sum":3}')` }).catch(() => {});
  });
  await session.send("Runtime.enable");
  await session.send("Runtime.addBinding", { name: "post" });
  // `var` turns ask and answer into globals that later evaluations can reach. Each ask() replaces
  // `answer`, so only one question may be open at a time.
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
  // awaitPromise holds the reply back until the page's promise has settled, and returnByValue
  // delivers the value itself instead of a handle to it.
  const options = { expression, awaitPromise: true, returnByValue: true };
  return (await session.send("Runtime.evaluate", options)).result.value;
}

/** The milliseconds until the page has its answer. */
async function time(evaluateInPage: (script: string) => Promise<unknown>, question: string): Promise<number> {
  // The loop and the clock both run in the page, so sending this script and fetching its result do
  // not count. The question is inserted as source text, and each one waits for the answer to the
  // one before.
  const milliseconds = await evaluateInPage(`(async () => {
    const startedAt = performance.now();
    for (let left = ${MESSAGES}; left > 0; left--) await ${question};
    return (performance.now() - startedAt) / ${MESSAGES};
  })()`);
  return Number(milliseconds);
}

/**
 * Sorts a copy, so the caller's order remains. For 15 values it takes index 7, and for an even
 * number the upper of the two in the middle.
 */
function median(values: readonly number[]): number {
  return values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)]!;
}
