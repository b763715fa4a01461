/*
 * Starts another program, gathers what it writes and turns each way it can end into one
 * ProbeResult. The timeout, the error event and the close event all try to settle the same
 * promise. The first one counts, so a child that is killed for being late is still reported as a
 * timeout when it closes.
 */
import { spawn } from "node:child_process";
import { messageOf } from "../../../libs/message-of.ts";

export interface ProbeResult {
  readonly ok: boolean;
  readonly stdout: string;
  /** How it ended, on one line. */
  readonly summary: string;
}

const MAX_ERROR_CHARS = 200;

/** Asks another program something. Never fails. */
export function runProbeProcess(
  command: string,
  programArguments: readonly string[],
  timeoutMs: number,
): Promise<ProbeResult> {
  const { promise, resolve } = Promise.withResolvers<ProbeResult>();
  const output = { stdout: "", stderr: "" };
  // Reads the output at the moment of ending, so a timeout still hands over what had arrived by
  // then.
  const end = (ok: boolean, summary: string) => resolve({ ok, stdout: output.stdout, summary });
  try {
    const child = spawn(command, programArguments, { stdio: ["ignore", "pipe", "pipe"], windowsHide: true });
    const timer = setTimeout(() => {
      child.kill("SIGKILL");
      end(false, `timeout after ${timeoutMs}ms`);
    }, timeoutMs).unref();
    for (const name of ["stdout", "stderr"] as const) {
      child[name].setEncoding("utf8").on("data", (text: string) => {
        output[name] += text;
      });
    }
    // A program that doesn't exist is reported through this event. The catch below is for what
    // spawn throws at once.
    child.once("error", (error) => end(false, `spawn error: ${error.message}`));
    child.once("close", (code) => {
      const complaint = output.stderr.trim().slice(0, MAX_ERROR_CHARS);
      end(code === 0, code === 0 || !complaint ? `exit ${code}` : `exit ${code}: ${complaint}`);
    });
    void promise.then(() => clearTimeout(timer));
  } catch (error) {
    end(false, `spawn error: ${messageOf(error)}`);
  }
  return promise;
}
