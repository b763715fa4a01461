import { type ChildProcess, spawn } from "node:child_process";
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Browser, Page } from "puppeteer-core";
import { connectBrowser, forgetPort } from "./connect-browser.ts";
import { until } from "./until.ts";

export interface ApplicationOptions {
  /** Another application's, for instance; otherwise a new one, which is removed at the end. */
  readonly userDataFolder?: string;
  /** Without one the application runs headless. */
  readonly display?: string;
  readonly arguments?: readonly string[];
  readonly environment?: NodeJS.ProcessEnv;
  /** A script that starts the application with something of its own in it. */
  readonly entry?: string;
}

const ENTRY = join(import.meta.dirname, "../../dist/main/main.js");
const MAIN_PAGE = "/main_window/index.html";
const START_TIMEOUT_MS = 40_000;
const OF_TEST_RUN = /^(?:CI|NODE_ENV|NODE_OPTIONS|TEST|MODE|DEV|PROD|SSR|BASE_URL|VITEST.*)$/;
const OF_DESKTOP = /^(?:WAYLAND_)?DISPLAY$/;

/** The application as its user starts it, in processes of its own. Whoever starts it calls `stop`. */
export class Application {
  readonly userDataFolder: string;
  readonly process: ChildProcess;
  /** How the main process ended: with an exit code or by a signal. */
  readonly ended: Promise<number | NodeJS.Signals | null>;
  output = "";
  readonly #temporaryFolder = mkdtempSync(join(tmpdir(), "kestrune-e2e-"));
  #browser: Promise<Browser> | undefined;

  constructor(options: ApplicationOptions = {}) {
    this.userDataFolder = options.userDataFolder ?? join(this.#temporaryFolder, "user-data");
    forgetPort(this.#profile);
    this.process = spawn(process.execPath, [options.entry ?? ENTRY, ...(options.arguments ?? [])], {
      env: this.#environment(options),
      stdio: ["ignore", "pipe", "pipe"],
      // A process group of its own, which all that it starts belongs to.
      detached: true,
    });
    for (const stream of [this.process.stdout!, this.process.stderr!]) {
      stream.setEncoding("utf8").on("data", (text: string) => {
        this.output += text;
      });
    }
    this.ended = new Promise((resolve) => {
      this.process.once("close", (code, signal) => resolve(signal ?? code));
    });
  }

  /** The main window's page, once the user sees it. */
  mainPage(): Promise<Page> {
    const lackOfPage = this.ended.then((how) => {
      throw new Error(
        `The application ended with ${how} before it showed its window. It said:\n${this.output}`,
      );
    });
    return Promise.race([this.#findMainPage(), lackOfPage]);
  }

  browser(): Promise<Browser> {
    this.#browser ??= connectBrowser(this.#profile);
    return this.#browser;
  }

  /** What went wrong, as its log tells it. */
  readErrors(): string {
    const folder = join(this.userDataFolder, "config/logs");
    const names = readdirSync(folder).filter((name) => /^error-.+\.log$/.test(name));
    return names.map((name) => readFileSync(join(folder, name), "utf8")).join("");
  }

  /** Whether any of its processes still runs, the browser's among them. */
  isAlive(): boolean {
    return isGroupAlive(this.process.pid!);
  }

  /** Ends whatever still runs and removes what it has left behind. */
  async stop(): Promise<void> {
    this.process.kill("SIGKILL");
    // The browser notices, writes what it has and ends by itself.
    await until(() => !this.isAlive()).catch(() => process.kill(-this.process.pid!, "SIGKILL"));
    rmSync(this.#temporaryFolder, { recursive: true, force: true, maxRetries: 5 });
  }

  get #profile(): string {
    return join(this.userDataFolder, "browser");
  }

  async #findMainPage(): Promise<Page> {
    const browser = await this.browser();
    const isMain = (target: { url(): string }) => target.url().endsWith(MAIN_PAGE);
    const target = await browser.waitForTarget(isMain, { timeout: START_TIMEOUT_MS });
    const page = (await target.page())!;
    await page.waitForSelector("main");
    // The splash window stays until the main one is shown.
    await until(() => browser.targets().every((each) => each.type() !== "page" || isMain(each)));
    return page;
  }

  #environment({ display, environment }: ApplicationOptions): NodeJS.ProcessEnv {
    const ofUser = Object.entries(process.env).filter(
      ([name]) => !OF_TEST_RUN.test(name) && !OF_DESKTOP.test(name),
    );
    return {
      ...Object.fromEntries(ofUser),
      ...(display && { DISPLAY: display }),
      // Killed browsers leave files there.
      TMPDIR: this.#temporaryFolder,
      NODE_COMPILE_CACHE: join(tmpdir(), "node-compile-cache"),
      KESTRUNE_E2E: "1",
      KESTRUNE_E2E_USER_DATA_DIR: this.userDataFolder,
      KESTRUNE_E2E_DEBUGGING_PORT: "0",
      ...environment,
    };
  }
}

function isGroupAlive(group: number): boolean {
  if (existsSync("/proc/self/stat")) return readdirSync("/proc").some((pid) => isLivingMember(pid, group));
  try {
    return process.kill(-group, 0);
  } catch {
    return false;
  }
}

// In a container, ended processes may stay listed for long.
function isLivingMember(pid: string, group: number): boolean {
  try {
    const [, state, itsGroup] = /\) (\w) \d+ (\d+)/.exec(readFileSync(`/proc/${pid}/stat`, "utf8")) ?? [];
    return Number(itsGroup) === group && state !== "Z";
  } catch {
    return false;
  }
}
