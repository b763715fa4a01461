/**
 * Carries the events of start-up steps from the runner to its listeners, synchronously and in the
 * order in which they subscribed.
 */
export type StepEvent =
  | { readonly type: "step:start"; readonly stepId: string }
  | { readonly type: "step:success"; readonly stepId: string; readonly durationMs: number }
  | {
      readonly type: "step:error";
      readonly stepId: string;
      readonly error: unknown;
      readonly durationMs: number;
    };

/** Tells whoever follows it how each start-up step fares. */
export class StepLifecycle {
  readonly #listeners = new Set<(event: StepEvent) => void>();

  /**
   * A function subscribed twice is held and called once; the returned function removes it.
   */
  subscribe(listener: (event: StepEvent) => void): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  emit(event: StepEvent): void {
    for (const listener of this.#listeners) listener(event);
  }
}
