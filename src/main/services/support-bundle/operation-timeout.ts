import type {
  SupportBundleResult,
  SupportBundleStage,
} from "../../../../shared/support-bundle/support-bundle.ts";
import { SupportBundleTimeoutError } from "./support-bundle-errors.ts";

const STAGE_TIMEOUT_MS = 180_000;

const TIMEOUTABLE_STAGES: readonly string[] = [
  "collecting",
  "packaging",
  "saving",
] satisfies SupportBundleStage[];

/** Whether a stage waits for nobody, and so has to end in time. */
export function isTimeoutableStage(stage: string): boolean {
  return TIMEOUTABLE_STAGES.includes(stage);
}

/** Ends an operation when one of its stages hangs. Each stage has the whole time to itself. */
export class OperationTimeout {
  readonly expired: Promise<SupportBundleResult>;
  readonly #expire: (result: SupportBundleResult) => void;
  readonly #operationId: string;
  readonly #controller: AbortController;
  #timer: NodeJS.Timeout | undefined;
  #isOver = false;

  constructor(operationId: string, controller: AbortController) {
    this.#operationId = operationId;
    this.#controller = controller;
    const { promise, resolve } = Promise.withResolvers<SupportBundleResult>();
    this.expired = promise;
    this.#expire = resolve;
  }

  arm(stage: SupportBundleStage): void {
    this.clear();
    if (this.#isOver || !isTimeoutableStage(stage)) return;
    this.#timer = setTimeout(() => this.#fire(stage), STAGE_TIMEOUT_MS).unref();
  }

  clear(): void {
    clearTimeout(this.#timer);
  }

  dispose(): void {
    this.#isOver = true;
    this.clear();
  }

  #fire(stage: SupportBundleStage): void {
    this.#isOver = true;
    const error = new SupportBundleTimeoutError(stage, STAGE_TIMEOUT_MS);
    this.#controller.abort(error);
    this.#expire({ outcome: "timedOut", operationId: this.#operationId, stage, error: error.message });
  }
}
