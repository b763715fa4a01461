/*
 * Runs a session bus and a keyring daemon in a temporary folder, next to a display of their own.
 * They start in the order display, bus, daemon, because the daemon is given the name of the first
 * and the address of the second. Locking and the check for readiness go over the bus with
 * dbus-send; noticing the prompt and answering it go over the display with xdotool.
 */
import { type ChildProcess, execFileSync, spawn, spawnSync } from "node:child_process";
import { once } from "node:events";
import { mkdirSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { Display } from "./display.ts";
import { until } from "./until.ts";

const PROGRAMS = ["dbus-daemon", "gnome-keyring-daemon"];
const PASSWORD = "open sesame";
const KEYRINGS = "/org/freedesktop/secrets";

/** The keyring of a Linux desktop, which asks for its password on a display of its own. Whoever starts it calls `stop`. */
export class Keyring {
  static readonly isInstalled =
    Display.isInstalled && PROGRAMS.every((program) => spawnSync(program, ["--version"]).status === 0);

  /** With these, an application finds it. */
  readonly environment: NodeJS.ProcessEnv;
  readonly #display: Display;
  readonly #folder: string;
  readonly #processes: readonly ChildProcess[];

  private constructor(display: Display, folder: string, address: string, processes: readonly ChildProcess[]) {
    this.environment = { DBUS_SESSION_BUS_ADDRESS: address };
    this.#display = display;
    this.#folder = folder;
    this.#processes = processes;
  }

  /** It is open until it is locked. */
  static async start(): Promise<Keyring> {
    const display = await Display.start();
    const folder = mkdtempSync(join(tmpdir(), "kestrune-keyring-"));
    const run = join(folder, "run");
    // The runtime directory has to be open to its owner alone.
    mkdirSync(run, { mode: 0o700 });
    const env = { PATH: process.env.PATH, HOME: folder, XDG_RUNTIME_DIR: run, DISPLAY: display.name };
    const bus = spawn("dbus-daemon", ["--session", "--nofork", "--print-address=1"], {
      env,
      stdio: ["ignore", "pipe", "ignore"],
    });
    // The bus chooses its address itself and prints it to its output, so nothing can connect
    // before this arrives.
    const address = String((await once(bus.stdout, "data"))[0]).trim();
    const daemon = spawn("gnome-keyring-daemon", ["--foreground", "--unlock", "--components=secrets"], {
      env: { ...env, DBUS_SESSION_BUS_ADDRESS: address },
      stdio: ["pipe", "ignore", "ignore"],
    });
    // The daemon reads the password up to the end of its input, so the stream must be closed. A
    // line break would count as part of the password.
    daemon.stdin.end(PASSWORD);
    const keyring = new Keyring(display, folder, address, [daemon, bus]);
    await until(() => keyring.#isServing());
    return keyring;
  }

  lock(): void {
    const service = ["--dest=org.freedesktop.secrets", KEYRINGS, "org.freedesktop.Secret.Service.Lock"];
    this.#call(...service, `array:objpath:${KEYRINGS}/collection/login`);
  }

  /** Whether it waits for its password. */
  isAsking(): boolean {
    const search = ["search", "--onlyvisible", "--class", "gcr-prompter"];
    // The search fails with a status other than 0 when no visible window matches.
    return spawnSync("xdotool", search, { env: this.#ownEnvironment }).status === 0;
  }

  /** What the user types when it asks. */
  unlock(): void {
    const env = this.#ownEnvironment;
    // The keys go to whatever has the focus on this display, so the prompt must be up already.
    execFileSync("xdotool", ["type", "--delay", "50", PASSWORD], { env });
    execFileSync("xdotool", ["key", "Return"], { env });
  }

  async stop(): Promise<void> {
    for (const process of this.#processes) process.kill();
    this.#display.stop();
    // `kill` only sends a signal, and the processes may still use the folder for a moment; hence
    // the retries.
    rmSync(this.#folder, { recursive: true, force: true, maxRetries: 5 });
  }

  get #ownEnvironment(): NodeJS.ProcessEnv {
    return { ...process.env, ...this.environment, DISPLAY: this.#display.name };
  }

  /** Whoever calls it before would have another one started, which is locked. */
  #isServing(): boolean {
    // This question goes to the bus itself, which answers it without starting the service asked
    // about.
    const bus = ["--dest=org.freedesktop.DBus", "/", "org.freedesktop.DBus.NameHasOwner"];
    return this.#call(...bus, "string:org.freedesktop.secrets").includes("boolean true");
  }

  #call(...request: readonly string[]): string {
    const options = { env: this.#ownEnvironment, encoding: "utf8" } as const;
    return execFileSync("dbus-send", ["--print-reply", ...request], options);
  }
}
