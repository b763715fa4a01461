/*
 * Runs an async operation and turns a service error into a classification and, where a handler
 * offers one, an action, both passed to observers. The caller then gets the original error or the
 * fallback's answer. An executor binds one registry and its observers for all its calls, while a
 * direct call without a registry builds one when a failure occurs.
 */
import { isServiceError, type ServiceError } from "../service-error.ts";
import { type ErrorClassification, ErrorClassifier } from "./error-classifier.ts";
import type { RecoveryAction, RecoveryContext, RecoveryHandler } from "./recovery-handler.ts";
import { RecoveryHandlerRegistry } from "./recovery-handler-registry.ts";

type Fallback<Result> = (
  error: ServiceError,
  classification: ErrorClassification,
) => Result | Promise<Result>;

interface RecoveryObservers {
  readonly classifier?: ErrorClassifier;
  readonly onClassified?: (classification: ErrorClassification, error: ServiceError) => void;
  readonly onRecoveryAction?: (action: RecoveryAction, error: ServiceError) => void;
}

export interface RecoveryOptions<Result> extends RecoveryObservers {
  readonly context: RecoveryContext;
  readonly registry?: RecoveryHandlerRegistry;
  /** Make up a registry where none is given. */
  readonly handlers?: readonly RecoveryHandler[];
  readonly fallback?: Fallback<Result>;
}

const defaultClassifier = new ErrorClassifier();

/** Runs an operation and, when a service fails it, reports what to do. It neither waits nor retries. */
export async function executeWithRecovery<Result>(
  operation: () => Promise<Result>,
  options: RecoveryOptions<Result>,
): Promise<Result> {
  try {
    // The await matters: without it a rejected promise would leave the try block before the catch
    // could see it.
    return await operation();
  } catch (error) {
    if (!isServiceError(error)) throw error;
    const classification = (options.classifier ?? defaultClassifier).classify(error, options.context);
    options.onClassified?.(classification, error);
    const registry = options.registry ?? createRegistry(options.handlers);
    const { action } = await registry.handle(error, options.context);
    if (action) options.onRecoveryAction?.(action, error);
    // A handled result does not count as success here: the error is still thrown unless a fallback
    // can supply a value.
    if (!options.fallback) throw error;
    return options.fallback(error, classification);
  }
}

export interface RecoveryExecutor {
  readonly registry: RecoveryHandlerRegistry;
  execute<Result>(
    operation: () => Promise<Result>,
    context: RecoveryContext,
    fallback?: Fallback<Result>,
  ): Promise<Result>;
}

export function createRecoveryExecutor({
  handlers,
  ...observers
}: RecoveryObservers & { readonly handlers: readonly RecoveryHandler[] }): RecoveryExecutor {
  // Each execute call reads this same object, so handlers added or removed through the exposed
  // registry affect later failures.
  const registry = createRegistry(handlers);
  return {
    registry,
    execute: (operation, context, fallback) =>
      executeWithRecovery(operation, { ...observers, registry, context, fallback }),
  };
}

function createRegistry(handlers: readonly RecoveryHandler[] = []): RecoveryHandlerRegistry {
  const registry = new RecoveryHandlerRegistry();
  registry.registerAll(handlers);
  return registry;
}
