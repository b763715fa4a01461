import { randomUUID } from "node:crypto";
import type { ZodType, z } from "zod";
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { messageOf } from "../../../libs/message-of.ts";

export interface HandlerContext {
  readonly executionId: string;
  readonly timestamp: Date;
  /** Who asks. */
  readonly source: string;
  readonly logger: NamedLogger;
}

export interface HandlerDefinition<Payload = unknown, Value = unknown> {
  readonly name: string;
  readonly schema: ZodType<Payload>;
  readonly returnSchema: ZodType<Value>;
  readonly handler: (payload: Payload, context: HandlerContext) => Value | Promise<Value>;
}

export type HandlerErrorInfo = { readonly message: string } & (
  | { readonly type: "not-found"; readonly availableHandlers: readonly string[] }
  | { readonly type: "validation"; readonly validationErrors: readonly z.core.$ZodIssue[] }
  | {
      readonly type: "return-validation";
      readonly validationErrors: readonly z.core.$ZodIssue[];
      readonly returnedValue: unknown;
    }
  | { readonly type: "execution"; readonly cause: Error }
);

export interface HandlerExecution extends Omit<HandlerContext, "logger"> {
  readonly durationMs: number;
}

export type HandlerResult =
  | { readonly success: true; readonly execution: HandlerExecution; readonly data: unknown }
  | { readonly success: false; readonly execution: HandlerExecution; readonly errorInfo: HandlerErrorInfo };

/** Runs handlers by their names, and checks what goes into them and what comes out. */
export class HandlerRegistry {
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.handlers.registry");
  readonly #handlers = new Map<string, HandlerDefinition>();

  register<Payload, Value>(definition: HandlerDefinition<Payload, Value>): void {
    const { name } = definition;
    if (this.#handlers.has(name)) throw new Error(`Handler '${name}' is registered already`);
    // The payload is parsed by the definition's own schema before its handler gets it.
    this.#handlers.set(name, definition as unknown as HandlerDefinition);
  }

  /** Never fails: every outcome is in the result. */
  async invoke(
    name: string,
    payload: unknown,
    source: string,
    logger: NamedLogger = this.#logger,
  ): Promise<HandlerResult> {
    const start = performance.now();
    const context = { executionId: randomUUID(), timestamp: new Date(), source, logger };
    const outcome = await this.#run(name, payload, context, start);
    const { executionId, timestamp } = context;
    return { ...outcome, execution: { executionId, timestamp, source, durationMs: elapsed(start) } };
  }

  async #run(name: string, payload: unknown, context: HandlerContext, start: number) {
    const { executionId, source, logger } = context;
    const definition = this.#handlers.get(name);
    if (!definition) {
      const message = `Handler '${name}' not found`;
      logger.error(message, { name, source });
      return fail({ type: "not-found", message, availableHandlers: [...this.#handlers.keys()] });
    }
    try {
      const request = definition.schema.safeParse(payload);
      if (!request.success) {
        const message = `Invalid payload for handler '${name}'`;
        const validationErrors = request.error.issues;
        logger.error(message, { name, source, validationErrors });
        return fail({ type: "validation", message, validationErrors });
      }
      logger.info(`Invoking handler: ${name}`, { executionId, source });
      const returnedValue = await definition.handler(request.data, context);
      const answer = definition.returnSchema.safeParse(returnedValue);
      if (!answer.success) {
        const message = `Handler '${name}' returned invalid data`;
        const validationErrors = answer.error.issues;
        logger.error(message, { name, source, executionId, validationErrors, returnedValue });
        return fail({ type: "return-validation", message, validationErrors, returnedValue });
      }
      const durationMs = elapsed(start);
      logger.info(`Handler completed successfully: ${name}`, { executionId, source, durationMs });
      return { success: true, data: answer.data } as const;
    } catch (thrown) {
      const cause = thrown instanceof Error ? thrown : new Error(messageOf(thrown));
      const { message, stack } = cause;
      const durationMs = elapsed(start);
      const details = { executionId, source, error: message, stack, durationMs };
      logger.error(`Handler threw exception: ${name}`, details);
      return fail({ type: "execution", message: `Handler execution failed: ${message}`, cause });
    }
  }
}

function fail(errorInfo: HandlerErrorInfo) {
  return { success: false, errorInfo } as const;
}

function elapsed(start: number): number {
  return performance.now() - start;
}
