import { type ChildProcess, spawn } from "node:child_process";
import type { Browser, CDPSession } from "puppeteer-core";
import { PAGE_ORIGIN } from "../../../shared/page-address.ts";
import { browserFlags } from "./browser-flags.ts";
import { prepareProfile } from "./browser-profile.ts";
import { BrowserStartError } from "./browser-start-error.ts";
import { findBrowser } from "./find-browser.ts";

export interface BrowserProcessOptions {
  /** The browser's profile is kept in a folder below. */
  readonly userDataFolder: string;
  /** Where our pages are served, and the cookie that admits this browser there. */
  readonly origin: {
    readonly port: number;
    readonly cookie: { readonly name: string; readonly value: string };
  };
  /** Closes the door through which tests reach the browser. */
  readonly isPackaged: boolean;
  /** Called while the browser still starts, when there is nothing left to do but wait for it. */
  readonly onWaiting?: () => void;
}

const START_TIMEOUT_MS = 30_000;
const CLOSE_TIMEOUT_MS = 5_000;
const COOKIE_LIFETIME_S = 365 * 24 * 3600;

/** The browser that shows our windows. It lives on without windows until `close`. */
export class BrowserProcess {
  readonly browser: Browser;
  /** Speaks with the browser as a whole, not with one page. */
  readonly session: CDPSession;
  readonly isHeadless: boolean;

  readonly #process: ChildProcess;
  readonly #ended: Promise<void>;
  #isClosing = false;

  private constructor(process: ChildProcess, browser: Browser, session: CDPSession, isHeadless: boolean) {
    this.#process = process;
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
    const failure = watchForFailure(child);
    try {
      const browser = await Promise.race([connect(child, options.onWaiting), failure.promise]);
      const session = await browser.target().createCDPSession();
      await Promise.all([admitToOrigin(session, options.origin.cookie), grantOnlyOurPermissions(session)]);
      return new BrowserProcess(child, browser, session, isHeadless);
    } catch (error) {
      child.kill("SIGKILL");
      throw error instanceof BrowserStartError ? error : launchFailed(failure.output(), error);
    } finally {
      failure.stopWatching();
    }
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

function watchForFailure(child: ChildProcess) {
  let output = "";
  child.stderr?.setEncoding("utf8").on("data", (text: string) => {
    output = (output + text).slice(-4_000);
  });
  const { promise, reject } = Promise.withResolvers<never>();
  promise.catch(() => {});
  const fail = (cause?: unknown) => reject(launchFailed(output, cause));
  const timer = setTimeout(fail, START_TIMEOUT_MS);
  child.once("error", fail);
  child.once("exit", fail);
  return {
    promise,
    output: () => output,
    stopWatching() {
      clearTimeout(timer);
      child.off("exit", fail);
      child.stderr?.removeAllListeners("data").resume();
    },
  };
}

function launchFailed(output: string, cause: unknown): BrowserStartError {
  const advice = output.includes("Missing X server")
    ? `The display ${process.env.DISPLAY} can't be reached.`
    : "Update it, or name another one in KESTRUNE_BROWSER.";
  return new BrowserStartError(
    "browser-launch-failed",
    `The browser that shows Kestrune's window could not be started. ${advice}`,
    new Error(output || "The browser said nothing.", { cause }),
  );
}

async function admitToOrigin(
  session: CDPSession,
  cookie: BrowserProcessOptions["origin"]["cookie"],
): Promise<void> {
  // Without an end the browser would forget it together with its last window.
  const expires = Date.now() / 1000 + COOKIE_LIFETIME_S;
  await session.send("Storage.setCookies", {
    cookies: [{ ...cookie, url: PAGE_ORIGIN, httpOnly: true, sameSite: "Strict", expires }],
  });
}

// The empty list refuses everything everywhere without asking.
async function grantOnlyOurPermissions(session: CDPSession): Promise<void> {
  await session.send("Browser.grantPermissions", { permissions: [] });
  await session.send("Browser.grantPermissions", {
    origin: PAGE_ORIGIN,
    permissions: ["clipboardReadWrite", "clipboardSanitizedWrite", "notifications"],
  });
}
