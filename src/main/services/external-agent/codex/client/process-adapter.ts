/*
 * Narrows a child process to the streams, events and `kill` that the Codex client uses, so that
 * another way of starting it can replace the default, `spawnRuntimeProcess`.
 */
import type { Readable, Writable } from "node:stream";
import { type RuntimeProcessInput, spawnRuntimeProcess } from "../../process/spawn-runtime-process.ts";

export interface ProcessHandle {
  readonly stdin: Writable;
  readonly stdout: Readable;
  on(event: "error", listener: (error: Error) => void): unknown;
  on(event: "exit", listener: (code: number | null, signal: NodeJS.Signals | null) => void): unknown;
  kill(signal: NodeJS.Signals): unknown;
}

/** Starts the program. */
export interface ProcessAdapter {
  spawn(input: RuntimeProcessInput): ProcessHandle;
}

export const systemProcessAdapter: ProcessAdapter = { spawn: spawnRuntimeProcess };
