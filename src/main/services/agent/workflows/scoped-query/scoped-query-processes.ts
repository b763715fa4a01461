import { type ChildProcess, fork } from "node:child_process";
import { locateWorkerScript } from "../../../../core/workers/locate-worker-script.ts";
import type { FoundRows, ScopedQuery, ScopedQueryMessage } from "./scoped-query.ts";

export interface ScopedAnswer extends FoundRows {
  /** Undefined where the rows could not be counted in time. */
  readonly totalCount: number | undefined;
}

export interface ScopedQueryOptions {
  readonly timeoutMs?: number;
  readonly signal?: AbortSignal | undefined;
}

const TIMEOUT_MS = 30_000;
const SPARE_KEPT_MS = 120_000;

/** Runs each statement in a process of its own, which is killed when that takes too long. */
export class ScopedQueryProcesses {
  #spare: { readonly child: ChildProcess; readonly expiry: NodeJS.Timeout } | undefined;

  /** For whoever will have a query soon: a process takes a moment to start. */
  prepare(): void {
    if (this.#spare?.child.connected) return;
    const child = startProcess();
    const expiry = setTimeout(() => child.kill("SIGKILL"), SPARE_KEPT_MS).unref();
    this.#spare = { child, expiry };
  }

  /** Fails with the database's message. */
  ask(
    query: ScopedQuery,
    { timeoutMs = TIMEOUT_MS, signal }: ScopedQueryOptions = {},
  ): Promise<ScopedAnswer> {
    return new Promise((resolve, reject) => {
      signal?.throwIfAborted();
      const child = this.#takeSpare() ?? startProcess();
      let found: FoundRows | undefined;
      let totalCount: number | undefined;
      let failure = "The query was stopped, since it needed too much memory";
      const end = (reason: string) => {
        failure = reason;
        child.kill("SIGKILL");
      };
      const cancel = () => end("The query was cancelled");
      const timer = setTimeout(() => end("The query took too long"), timeoutMs);
      const settle = () => {
        clearTimeout(timer);
        signal?.removeEventListener("abort", cancel);
        if (found) resolve({ ...found, totalCount });
        else reject(new Error(failure));
      };
      signal?.addEventListener("abort", cancel);
      child.on("message", (message: ScopedQueryMessage) => {
        if ("rows" in message) {
          found = message;
          return;
        }
        if ("totalCount" in message) totalCount = message.totalCount;
        end("error" in message ? message.error : "");
        settle();
      });
      child.on("error", ({ message }) => {
        failure = message;
        settle();
      });
      // A process that was stopped lets go of the vault's file only then.
      child.on("exit", settle);
      child.send(query);
    });
  }

  #takeSpare(): ChildProcess | undefined {
    const spare = this.#spare;
    this.#spare = undefined;
    clearTimeout(spare?.expiry);
    return spare?.child.connected ? spare.child : undefined;
  }
}

/** It ends with the application, and doesn't hold that up. */
function startProcess(): ChildProcess {
  const child = fork(locateWorkerScript("scoped-query-process.ts"), {
    execArgv: ["--disable-warning=ExperimentalWarning"],
    serialization: "advanced",
    stdio: ["ignore", "ignore", "ignore", "ipc"],
  });
  child.unref();
  child.channel?.unref();
  // A spare that can't start is no loss.
  child.on("error", () => {});
  return child;
}
