import type { AgentTrustLevel } from "../../../database/context/execution-context-state.ts";
import type { PolicyCheckContext, PolicyCheckResult, ToolSecurityPolicy } from "./tool-security-policy.ts";

/**
 * Which of the agents' own tools each trust level may call. None stands for all of them: what an agent may do with the
 * application itself is decided by the gates of the actions.
 */
export const TRUST_LEVEL_TOOL_SETS: Readonly<Record<AgentTrustLevel, ReadonlySet<string> | undefined>> = {
  trusted: undefined,
  sandboxed: undefined,
  restricted: new Set(),
};

export class TrustLevelToolPolicy implements ToolSecurityPolicy {
  readonly id = "trust-level-tool";
  readonly name = "Trust Level Tool Access";
  readonly description = "Restricts tool access based on agent trust level";

  async check(
    toolId: string,
    _input: unknown,
    { trustLevel, actorType }: PolicyCheckContext,
  ): Promise<PolicyCheckResult> {
    if (!trustLevel || actorType !== "agent") return { allowed: true };
    const toolSet = TRUST_LEVEL_TOOL_SETS[trustLevel];
    if (!toolSet || toolSet.has(toolId)) return { allowed: true };
    const reason = `Agent trust level '${trustLevel}' does not permit tool '${toolId}'`;
    return { allowed: false, reason, policyId: this.id };
  }
}
