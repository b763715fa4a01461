import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { PolicyCheckContext, PolicyCheckResult, ToolSecurityPolicy } from "./tool-security-policy.ts";

export class ToolInvocationLogPolicy implements ToolSecurityPolicy {
  readonly id = "tool-invocation-log";
  readonly name = "Tool Invocation Logger";
  readonly description = "Logs every tool invocation for observability.";
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.services.agent.policy.tool-invocation-log");

  async check(
    toolId: string,
    _input: unknown,
    { executionId }: PolicyCheckContext,
  ): Promise<PolicyCheckResult> {
    this.#logger.info("Tool invocation", { toolId, executionId });
    return { allowed: true };
  }
}
