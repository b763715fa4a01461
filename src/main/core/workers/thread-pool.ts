import { basename } from "node:path";
// biome-ignore lint/style/noRestrictedImports: the pool that all others are made of.
import { Piscina } from "piscina";
import { OTelLoggerFactory } from "../logging/otel-logger-factory.ts";

type PiscinaOptions = NonNullable<ConstructorParameters<typeof Piscina>[0]>;
type RunOptions = NonNullable<Parameters<Piscina["run"]>[1]>;

/** Threads that start when there are tasks for them: one, unless `maxThreads` says otherwise. */
export class ThreadPool<Task = unknown, Result = unknown> extends Piscina<Task, Result> {
  readonly #script: string | null;
  #lastScript: string | null = null;

  /** Without a `filename`, each task has to name its script. */
  constructor({ filename = null, ...options }: PiscinaOptions = {}) {
    super({ minThreads: 0, maxThreads: 1, recordTiming: false, ...options });
    this.#script = filename;
    // No task tells of a thread that fails between two of them. Without a listener, it would end the application.
    this.on("error", (error) => {
      const script = this.#lastScript && basename(this.#lastScript);
      OTelLoggerFactory.getLogger("kestrune.core.workers").error("An idle thread failed", { script, error });
    });
  }

  /** An aborted signal ends the thread, whatever it is doing. */
  override run(task: Task, options: RunOptions = {}): Promise<Result> {
    // Named with each task, a script that can't be loaded fails its tasks; named once, it would leave them waiting.
    this.#lastScript = options.filename ?? this.#script;
    return super.run(task, { ...options, filename: this.#lastScript });
  }
}
