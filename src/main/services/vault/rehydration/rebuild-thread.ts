import { locateWorkerScript } from "../../../core/workers/locate-worker-script.ts";
import { ThreadPool } from "../../../core/workers/thread-pool.ts";
import type { RebuildStep, RebuildStepInput, RebuildStepResult } from "./rebuild-steps.ts";

export interface RebuildTask<Step extends RebuildStep = RebuildStep> {
  readonly step: Step;
  readonly input: RebuildStepInput<Step>;
}

export const REBUILD_WORKER = locateWorkerScript("vault-rebuild-worker.ts");
const IDLE_TIMEOUT_MS = 10_000;

/** Does the steps of one rebuild, so that the window never waits for the disk with them. */
export class RebuildThread {
  readonly #thread = new ThreadPool<RebuildTask>({ filename: REBUILD_WORKER, idleTimeout: IDLE_TIMEOUT_MS });

  /** The signal ends a step in the middle: only for those that take long. */
  run<Step extends RebuildStep>(
    step: Step,
    input: RebuildStepInput<Step>,
    signal?: AbortSignal,
  ): Promise<RebuildStepResult<Step>> {
    const result = this.#thread.run({ step, input }, signal ? { signal } : {});
    return result as Promise<RebuildStepResult<Step>>;
  }

  async end(): Promise<void> {
    await this.#thread.destroy();
  }
}
