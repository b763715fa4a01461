import { spawn } from "node:child_process";

export interface SystemCommand {
  readonly program: string;
  readonly args: readonly string[];
  /** The arguments are quoted already, in this program's own way. */
  readonly isVerbatim?: boolean;
  /** The program's exit code says nothing. */
  readonly ignoresExitCode?: boolean;
}

// Some openers end at once, others stay as long as the program that they opened.
const STILL_OPEN_AFTER_MS = 4_000;

/** Runs one of the system's opening programs, never through a command shell. What it opens outlives us. */
export function handOver(command: SystemCommand): Promise<void> {
  const { promise, resolve, reject } = Promise.withResolvers<void>();
  const child = spawn(command.program, command.args, {
    detached: true,
    stdio: "ignore",
    windowsVerbatimArguments: command.isVerbatim,
  });
  const timer = setTimeout(resolve, STILL_OPEN_AFTER_MS);
  child.once("error", reject);
  child.once("exit", (code) => {
    if (code === 0 || command.ignoresExitCode) resolve();
    else reject(new Error(`${command.program} ended with ${code}.`));
  });
  child.unref();
  return promise.finally(() => clearTimeout(timer));
}
