import { type ChildProcess, execFileSync, spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync } from "node:fs";
import { delimiter, join } from "node:path";
import { until } from "./until.ts";

const RESTING_MS = 1000;

/** A desktop that nobody sees, with a window manager and a mouse. Whoever starts it calls `stop`. */
export class Display {
  /** Otherwise the application can only be driven headless. */
  static readonly isInstalled = ["Xvfb", "openbox", "xdotool"].every(isInstalled);

  readonly name: string;
  readonly #processes: readonly ChildProcess[];

  private constructor(name: string, processes: readonly ChildProcess[]) {
    this.name = name;
    this.#processes = processes;
  }

  static async start(): Promise<Display> {
    const server = spawn("Xvfb", ["-displayfd", "1", "-nolisten", "tcp", "-screen", "0", "1600x1000x24"], {
      stdio: ["ignore", "pipe", "ignore"],
    });
    const [number] = await once(server.stdout, "data");
    const name = `:${String(number).trim()}`;
    const manager = spawn("openbox", { env: { ...process.env, DISPLAY: name }, stdio: "ignore" });
    return new Display(name, [manager, server]);
  }

  /** The button lies in the frame that the window manager draws around the active window. */
  clickCloseButton(): void {
    const [, width] = /WIDTH=(\d+)/.exec(this.#act("getactivewindow", "getwindowgeometry", "--shell")) ?? [];
    this.#act("getactivewindow", "mousemove", "--window", "%1", `${Number(width) - 10}`, "-10", "click", "1");
  }

  /** Makes the active window as large as the screen, or gives it back its earlier size. */
  doubleClickTitleBar(): void {
    this.#act("getactivewindow", "mousemove", "--window", "%1", "100", "-10", "click", "--repeat", "2", "1");
  }

  minimizeActiveWindow(): void {
    this.#act("getactivewindow", "windowminimize");
  }

  /** A new window jumps to its place when it is already in front. */
  async waitUntilActiveWindowRests(): Promise<void> {
    let seen: string | undefined;
    let since = 0;
    await until(() => {
      const geometry = this.#act("getactivewindow", "getwindowgeometry", "--shell");
      if (geometry !== seen) since = performance.now();
      seen = geometry;
      return performance.now() - since > RESTING_MS;
    });
  }

  /** Waits until the window with this title has the keyboard; without a title, until none has it. */
  async waitForActiveWindow(title?: string): Promise<void> {
    await until(() => this.#activeWindow() === title);
  }

  stop(): void {
    for (const process of this.#processes) process.kill();
  }

  #activeWindow(): string | undefined {
    try {
      return this.#act("getactivewindow", "getwindowname");
    } catch {
      return undefined;
    }
  }

  #act(...command: readonly string[]): string {
    const env = { ...process.env, DISPLAY: this.name };
    return execFileSync("xdotool", command, { env, encoding: "utf8", stdio: "pipe" }).trim();
  }
}

function isInstalled(program: string): boolean {
  return (process.env.PATH ?? "").split(delimiter).some((folder) => existsSync(join(folder, program)));
}
