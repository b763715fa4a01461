import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { ExecutionContext } from "../../../database/context/execution-context.ts";
import type { ActionInvocationContext } from "../action-definition.ts";

/** What an action is given by the registry, for tests that call it themselves. */
export function testInvocation(
  ctx: ExecutionContext,
  details: Partial<ActionInvocationContext> = {},
): ActionInvocationContext {
  const logger = OTelLoggerFactory.getLogger("kestrune.test");
  return { executionId: "invocation-1", calledAt: Date.now(), depth: 0, logger, ctx, ...details };
}
