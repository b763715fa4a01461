/*
 * Starts a program, gathers what it prints and resolves once, with how it ended. Success, a failed
 * start and a timeout all go through `settle`, and the first of them to call it decides the
 * result.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { messageOf } from "../../../../../libs/message-of.ts";

export interface CommandResult {
  /** It ended with the status 0. */
  readonly ok: boolean;
  readonly stdout: string;
  readonly stderr: string;
  /** How it ended. */
  readonly summary: string;
}

/** Runs a program without a shell, and ends it when it takes too long. Never fails. */
export function runCommand(
  program: string,
  args: readonly string[],
  timeoutMs: number,
): Promise<CommandResult> {
  return new Promise((resolve) => {
    const output = { stdout: "", stderr: "" };
    let timer: NodeJS.Timeout | undefined;
    // Later calls change nothing, as a promise resolves once.
    const settle = (ok: boolean, summary: string) => {
      clearTimeout(timer);
      resolve({ ok, ...output, summary });
    };
    let child: ChildProcess;
    try {
      child = spawn(program, args, { stdio: ["ignore", "pipe", "pipe"], windowsHide: true });
    } catch (error) {
      settle(false, `spawn error: ${messageOf(error)}`);
      return;
    }
    for (const name of ["stdout", "stderr"] as const) {
      // Setting the encoding keeps characters whole that are split between two chunks.
      child[name]?.setEncoding("utf8").on("data", (text: string) => {
        output[name] += text;
      });
    }
    timer = setTimeout(() => {
      // The close event that follows the kill comes too late to replace this summary.
      settle(false, `timeout after ${timeoutMs}ms`);
      child.kill("SIGKILL");
    }, timeoutMs);
    child.on("error", (error) => settle(false, `spawn error: ${error.message}`));
    // Waits for "close" rather than "exit", because output may still arrive after the exit. A
    // program ended by a signal has the status null and isn't ok.
    child.on("close", (status) => settle(status === 0, `exit ${status}`));
  });
}
