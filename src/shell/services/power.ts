/*
 * Keeps the machine awake on request and passes on what the system's own helper programs say about
 * its power. Blockers are counted by id, and the helper extension hears of them just when the
 * first one comes or the last one goes. The first listener starts a timer, which later spawns one
 * program for each source; the lines they print are read into notices and emitted through the
 * shared hub. `shutdown` stops both the timer and the programs.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { createInterface } from "node:readline";
import type { NamedLogger } from "../../main/core/logging/named-logger.ts";
import type { Subscribe } from "../api/notice.ts";
import type { PowerNotices, ShellPower } from "../api/shell.ts";
import type { HelperExtension } from "../browser/helper-extension.ts";
import { NoticeHub } from "../notices/notice-hub.ts";
import { linuxPowerSource } from "./linux-power-source.ts";
import { MAC_POWER_SOURCES } from "./mac-power-sources.ts";
import type { PowerSource } from "./power-source.ts";
import { WINDOWS_POWER_SOURCE } from "./windows-power-source.ts";

/** Starting a program holds this process up, which has the first window to open. */
const FOLLOWED_AFTER_MS = 3_000;

/** Keeps the machine awake and tells when its power changes. */
export class Power implements ShellPower {
  readonly #helper: Pick<HelperExtension, "call">;
  readonly #logger: NamedLogger;
  readonly #sources: readonly PowerSource[];
  readonly #notices: NoticeHub<PowerNotices>;
  readonly #blockers = new Set<number>();
  /**
   * Ids count up from 1 and are not used again, so a late `stopBlocker` can't release somebody
   * else's blocker.
   */
  #lastBlocker = 0;
  /**
   * Undefined until the timer has fired. The list also tells whether the end of a program is
   * unexpected: see `shutdown` and `#follow`.
   */
  #programs: ChildProcess[] | undefined;
  #start: NodeJS.Timeout | undefined;

  constructor(
    helper: Pick<HelperExtension, "call">,
    logger: NamedLogger = console,
    sources = sourcesOfThisSystem(),
  ) {
    this.#helper = helper;
    this.#logger = logger;
    this.#sources = sources;
    this.#notices = new NoticeHub(logger);
  }

  readonly on: Subscribe<PowerNotices> = (name, listener) => {
    // `??=` keeps the timer object after it has fired, so later listeners don't start the programs
    // a second time. `unref` lets the process end while the timer is still running.
    this.#start ??= setTimeout(() => {
      this.#programs = this.#sources.map((source) => this.#follow(source));
    }, FOLLOWED_AFTER_MS).unref();
    return this.#notices.on(name, listener);
  };

  startBlocker(_kind: "prevent-app-suspension"): number {
    // Asked before the id is added: with two blockers, 1 and 2, the first call sees an empty set
    // and the second doesn't.
    if (this.#blockers.size === 0) this.#keepAwake(true);
    this.#blockers.add(++this.#lastBlocker);
    return this.#lastBlocker;
  }

  stopBlocker(id: number): void {
    // `delete` answers false for an unknown or already stopped id, so a repeated call doesn't
    // release the machine again.
    if (this.#blockers.delete(id) && this.#blockers.size === 0) this.#keepAwake(false);
  }

  /** Ends the programs that report power changes. The browser's end releases the blockers. */
  shutdown(): void {
    clearTimeout(this.#start);
    const programs = this.#programs ?? [];
    // Emptied before the programs are killed, so that `reportEnd` no longer finds them and their
    // exit isn't logged as a loss.
    this.#programs = [];
    for (const program of programs) program.kill();
  }

  #keepAwake(on: boolean): void {
    // The flag travels as an argument instead of being closed over. "system" holds off sleep but
    // lets the display turn off.
    this.#helper
      .call((chrome, isOn) => {
        if (isOn) chrome.power.requestKeepAwake("system");
        else chrome.power.releaseKeepAwake();
      }, on)
      .catch((error) =>
        this.#logger.warn("The machine's sleep could not be held off or allowed again", { on, error }),
      );
  }

  #follow({ command, args, createReader }: PowerSource): ChildProcess {
    const program = spawn(command, args, { stdio: ["ignore", "pipe", "ignore"], windowsHide: true });
    const reportEnd = (reason: unknown) => {
      if (this.#programs?.includes(program)) {
        this.#logger.info("Some power notices will not come: their program has ended", { command, reason });
      }
    };
    program.once("error", reportEnd).once("exit", reportEnd);
    // A reader belongs to one program, so whatever it remembers between lines isn't mixed with
    // another program's output.
    const read = createReader();
    createInterface(program.stdout!).on("line", (line) => {
      // A line without a meaning for the reader gives undefined, hence no name, and is passed
      // over.
      const [name, notice] = read(line) ?? [];
      if (name) this.#notices.emit(name, notice);
    });
    return program;
  }
}

function sourcesOfThisSystem(): readonly PowerSource[] {
  if (process.platform === "darwin") return MAC_POWER_SOURCES;
  return [process.platform === "win32" ? WINDOWS_POWER_SOURCE : linuxPowerSource()];
}
