import { Piscina } from "piscina";
import type { InboxFileTask, InboxFileTasks } from "../../../../workers/inbox-file-worker.ts";
import { locateWorkerScript } from "../../../core/workers/locate-worker-script.ts";

const IDLE_TIMEOUT_MS = 10_000;

/** Threads that read and unpack files, which may be larger than memory. */
export class InboxFileThreads {
  readonly #threads: Piscina;

  constructor(maxThreads: number) {
    this.#threads = new Piscina({
      filename: locateWorkerScript("inbox-file-worker.ts"),
      minThreads: 0,
      maxThreads,
      idleTimeout: IDLE_TIMEOUT_MS,
    });
  }

  /** An aborted signal ends the thread, whatever it is doing. */
  run<Name extends keyof InboxFileTasks>(
    name: Name,
    input: InboxFileTask<Name>["input"],
    signal: AbortSignal,
  ): Promise<Awaited<ReturnType<InboxFileTasks[Name]>>> {
    return this.#threads.run({ name, input }, { signal });
  }

  async shutdown(): Promise<void> {
    await this.#threads.destroy();
  }
}
