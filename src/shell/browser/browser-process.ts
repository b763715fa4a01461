import { type ChildProcess, spawn } from "node:child_process";
import { setTimeout as sleep } from "node:timers/promises";
import type { Browser, CDPSession } from "puppeteer-core";
import { PAGE_ORIGIN } from "../../../shared/page-address.ts";
import { browserFlags } from "./browser-flags.ts";
import { prepareProfile } from "./browser-profile.ts";
import { BrowserStartError } from "./browser-start-error.ts";
import { findBrowser } from "./find-browser.ts";
import type { OriginServer } from "./origin-server.ts";

export interface BrowserProcessOptions {
  /** The browser's profile is kept in a folder below. */
  readonly userDataFolder: string;
  /** Where our pages are served, to this browser only. */
  readonly origin: { readonly port: number; readonly admit: OriginServer["admit"] };
  /** Closes the door through which tests reach the browser. */
  readonly isPackaged: boolean;
  /** Called while the browser still starts, when there is nothing left to do but wait for it. */
  readonly onWaiting?: () => void;
}

/** With all its processors busy, a machine may need half of it. */
export const START_TIMEOUT_MS = 60_000;
const CLOSE_TIMEOUT_MS = 5_000;
const LAST_WORDS_TIMEOUT_MS = 500;
const KEPT_OUTPUT_CHARACTERS = 8_000;

/** The browser that shows our windows. It lives on without windows until `close`. */
export class BrowserProcess {
  readonly browser: Browser;
  /** Speaks with the browser as a whole, not with one page. */
  readonly session: CDPSession;
  readonly isHeadless: boolean;

  readonly #process: ChildProcess;
  readonly #output: () => string;
  readonly #ended: Promise<void>;
  #isClosing = false;

  private constructor(
    process: ChildProcess,
    output: () => string,
    browser: Browser,
    session: CDPSession,
    isHeadless: boolean,
  ) {
    this.#process = process;
    this.#output = output;
    this.browser = browser;
    this.session = session;
    this.isHeadless = isHeadless;
    this.#ended = new Promise((resolve) => process.once("exit", () => resolve()));
  }

  /** Rejects with a `BrowserStartError`. */
  static async start(options: BrowserProcessOptions): Promise<BrowserProcess> {
    const isHeadless = process.platform === "linux" && !process.env.DISPLAY && !process.env.WAYLAND_DISPLAY;
    const flags = browserFlags({
      profileFolder: await prepareProfile(options.userDataFolder),
      originPort: options.origin.port,
      isHeadless,
      debuggingPort: options.isPackaged ? undefined : debuggingPortOfTests(),
    });
    const child = spawn(findBrowser(), flags, { stdio: ["ignore", "ignore", "pipe", "pipe", "pipe"] });
    const output = collectOutput(child);
    const failure = watchForFailure(child);
    try {
      const browser = await Promise.race([connect(child, options.onWaiting), failure.promise]);
      const session = await browser.target().createCDPSession();
      await Promise.all([admitToOrigin(session, options.origin), grantOnlyOurPermissions(session)]);
      return new BrowserProcess(child, output, browser, session, isHeadless);
    } catch (error) {
      child.kill("SIGKILL");
      // Its last words arrive after all else has failed.
      await Promise.race([failure.closed, sleep(LAST_WORDS_TIMEOUT_MS)]);
      throw launchFailed(output(), error);
    } finally {
      failure.stopWatching();
    }
  }

  /** What the browser said last. It holds the reasons for its troubles. */
  get output(): string {
    return this.#output();
  }

  /** Called when the browser ends without our doing. */
  onLost(listener: () => void): void {
    this.browser.once("disconnected", () => {
      if (!this.#isClosing) listener();
    });
  }

  /** Ends the browser with all its windows; what pages have stored is kept. */
  async close(): Promise<void> {
    this.#isClosing = true;
    if (this.#process.exitCode !== null || this.#process.signalCode !== null) return;
    // The connection may end before the answer comes.
    this.session.send("Browser.close").catch(() => {});
    const overdue = setTimeout(() => this.#process.kill("SIGKILL"), CLOSE_TIMEOUT_MS);
    await this.#ended;
    clearTimeout(overdue);
  }
}

function debuggingPortOfTests(): string | undefined {
  return process.env.KESTRUNE_E2E === "1" ? process.env.KESTRUNE_E2E_DEBUGGING_PORT : undefined;
}

// Puppeteer takes longer to import than all else here: that happens while the browser starts.
async function connect(child: ChildProcess, onWaiting?: () => void): Promise<Browser> {
  const [{ Puppeteer }, { PipeTransport }] = await Promise.all([
    import("puppeteer-core/internal/common/Puppeteer.js"),
    import("puppeteer-core/internal/node/PipeTransport.js"),
  ]);
  onWaiting?.();
  const [, , , toBrowser, fromBrowser] = child.stdio;
  const transport = new PipeTransport(
    toBrowser as NodeJS.WritableStream,
    fromBrowser as NodeJS.ReadableStream,
    () => undefined,
  );
  const browser = await new Puppeteer({ isPuppeteerCore: true }).connect({
    transport,
    defaultViewport: null,
  });
  // The same class, described twice: once for all of the package and once in its own file.
  return browser as unknown as Browser;
}

function collectOutput(child: ChildProcess): () => string {
  let output = "";
  child.stderr?.setEncoding("utf8").on("data", (text: string) => {
    output = (output + text).slice(-KEPT_OUTPUT_CHARACTERS);
  });
  return () => output;
}

function watchForFailure(child: ChildProcess) {
  const { promise, reject } = Promise.withResolvers<never>();
  promise.catch(() => {});
  const failWithEnd = (code: number | null, signal: string | null) =>
    reject(new Error(`The browser ended with ${signal ?? code}.`));
  const failLate = () => reject(new Error(`The browser did not answer within ${START_TIMEOUT_MS} ms.`));
  const timer = setTimeout(failLate, START_TIMEOUT_MS);
  child.once("error", reject);
  child.once("exit", failWithEnd);
  return {
    promise,
    closed: new Promise<void>((resolve) => child.once("close", () => resolve())),
    stopWatching() {
      clearTimeout(timer);
      child.off("exit", failWithEnd);
    },
  };
}

/** The output of the browser tells developers why, the cause what we saw of it. */
export function launchFailed(output: string, cause: unknown): BrowserStartError {
  const advice = output.includes("Missing X server")
    ? `The display ${process.env.DISPLAY} can't be reached.`
    : "Update it, or name another one in KESTRUNE_BROWSER.";
  return new BrowserStartError(
    "browser-launch-failed",
    `The browser that shows Kestrune's window could not be started. ${advice}`,
    new Error(`${cause}\n${output || "The browser said nothing."}`, { cause }),
  );
}

function admitToOrigin(session: CDPSession, origin: BrowserProcessOptions["origin"]): Promise<void> {
  return origin.admit(async (cookie) => {
    const ownCookie = { ...cookie, url: PAGE_ORIGIN, httpOnly: true, sameSite: "Strict" } as const;
    await session.send("Storage.setCookies", { cookies: [ownCookie] });
  });
}

// The empty list refuses everything everywhere without asking.
async function grantOnlyOurPermissions(session: CDPSession): Promise<void> {
  await Promise.all([
    session.send("Browser.grantPermissions", { permissions: [] }),
    session.send("Browser.grantPermissions", {
      origin: PAGE_ORIGIN,
      permissions: ["clipboardReadWrite", "clipboardSanitizedWrite", "notifications"],
    }),
  ]);
}
