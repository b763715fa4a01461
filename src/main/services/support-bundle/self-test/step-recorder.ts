import { messageOf } from "../../../libs/message-of.ts";

export interface StepRecord {
  readonly step: string;
  readonly ok: boolean;
  readonly durationMs: number;
  readonly detail?: string;
  readonly error?: string;
}

export type Timed<Result> =
  | { readonly value: Result; readonly durationMs: number; readonly error?: undefined }
  | { readonly value?: undefined; readonly durationMs: number; readonly error: string };

/** Times the steps of a test and notes down how they went. */
export class StepRecorder {
  readonly steps: StepRecord[] = [];
  readonly #now: () => number;
  readonly #timeoutMs: number;

  constructor(now: () => number, timeoutMs: number) {
    this.#now = now;
    this.#timeoutMs = timeoutMs;
  }

  /** Answers the operation's result or failure, and doesn't wait for one that hangs. */
  async time<Result>(operation: () => Promise<Result>): Promise<Timed<Result>> {
    const startedAt = this.#now();
    const { promise: expired, reject } = Promise.withResolvers<never>();
    const expire = () => reject(new Error(`timed out after ${this.#timeoutMs}ms`));
    const timer = setTimeout(expire, this.#timeoutMs).unref();
    try {
      const value = await Promise.race([operation(), expired]);
      return { value, durationMs: this.#now() - startedAt };
    } catch (error) {
      return { error: messageOf(error), durationMs: this.#now() - startedAt };
    } finally {
      clearTimeout(timer);
    }
  }

  pass(step: string, durationMs: number, detail: string, ok = true): void {
    this.steps.push({ step, ok, durationMs, detail });
  }

  fail(step: string, { durationMs, error }: Timed<unknown>, otherwise?: string): void {
    this.steps.push({ step, ok: false, durationMs, error: error ?? otherwise });
  }
}
