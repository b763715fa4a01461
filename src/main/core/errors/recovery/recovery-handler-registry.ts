/*
 * Keeps recovery handlers sorted by priority and asks the matching ones in turn until one reports
 * the failure as handled.
 */
import type { ServiceError } from "../service-error.ts";
import type { RecoveryContext, RecoveryHandler, RecoveryResult } from "./recovery-handler.ts";

const DEFAULT_PRIORITY = 100;

/** Asks its handlers, by priority, what to do about a failure. */
export class RecoveryHandlerRegistry {
  #handlers: RecoveryHandler[] = [];

  get size(): number {
    return this.#handlers.length;
  }

  register(handler: RecoveryHandler): void {
    this.registerAll([handler]);
  }

  registerAll(handlers: readonly RecoveryHandler[]): void {
    // The sort is stable, so equal priorities keep their order of registration. Building a new
    // array leaves a handle call already in progress on the list it began with.
    this.#handlers = [...this.#handlers, ...handlers].sort(
      (one, other) => (one.priority ?? DEFAULT_PRIORITY) - (other.priority ?? DEFAULT_PRIORITY),
    );
  }

  unregister(name: string): void {
    this.#handlers = this.#handlers.filter((handler) => handler.name !== name);
  }

  hasHandler(error: ServiceError, context: RecoveryContext): boolean {
    return this.#handlers.some((handler) => handler.matches(error, context));
  }

  async handle(error: ServiceError, context: RecoveryContext): Promise<RecoveryResult> {
    let reached: RecoveryResult = { handled: false };
    let workingContext = context;
    for (const handler of this.#handlers) {
      if (!handler.matches(error, workingContext)) continue;
      reached = await handler.handle(error, workingContext);
      workingContext = { ...workingContext, ...reached.modifiedContext };
      if (reached.handled) break;
    }
    // If none reports it handled, this is the answer of the last handler asked, which may still
    // carry an action.
    return reached;
  }
}
