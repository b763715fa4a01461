import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { PolicyCheckContext, PolicyCheckResult, ToolSecurityPolicy } from "./tool-security-policy.ts";

/** Lets a call of an agent's own tool pass only when every policy agrees. Without policies nothing passes. */
export class PolicyEngine {
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.services.agent.policy-engine");
  readonly #policies = new Map<string, ToolSecurityPolicy>();

  /** A policy that takes over another one's id takes its place in the order too. */
  registerPolicy(policy: ToolSecurityPolicy): void {
    this.#policies.set(policy.id, policy);
  }

  async evaluate(toolId: string, input: unknown, context: PolicyCheckContext): Promise<PolicyCheckResult> {
    if (this.#policies.size === 0) {
      this.#logger.warn("PolicyEngine has no registered policies — defaulting to deny");
      return { allowed: false, reason: "No security policies loaded" };
    }
    for (const policy of Array.from(this.#policies.values())) {
      const result = await this.#ask(policy, toolId, input, context);
      if (!result.allowed) return result;
    }
    return { allowed: true };
  }

  async #ask(
    policy: ToolSecurityPolicy,
    toolId: string,
    input: unknown,
    context: PolicyCheckContext,
  ): Promise<PolicyCheckResult> {
    try {
      const result = await policy.check(toolId, input, context);
      if (!result.allowed) {
        this.#logger.warn("Tool execution blocked by policy", { policy: policy.name, reason: result.reason });
      }
      return result;
    } catch (error) {
      this.#logger.error("Error evaluating policy", { policy: policy.name, error: messageOf(error) });
      return { allowed: false, reason: `System error evaluating security policy: ${policy.name}` };
    }
  }
}
