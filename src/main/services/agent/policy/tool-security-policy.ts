import type { ActorType, AgentTrustLevel } from "../../../database/context/execution-context-state.ts";
import type { ThreadScopeLock } from "../memory/scope/thread-scope-lock.ts";

/** Who calls a tool, in which run, and what was granted to them. */
export interface PolicyCheckContext {
  /** The run's job. */
  readonly executionId?: string;
  readonly agentId?: string;
  readonly trustLevel?: AgentTrustLevel;
  readonly allowedVaults?: readonly string[];
  readonly actorType?: ActorType;
  readonly scopeLock?: Pick<ThreadScopeLock, "datastoreIds" | "datasourceIds">;
}

export interface PolicyCheckResult {
  readonly allowed: boolean;
  /** Why not. */
  readonly reason?: string;
  readonly policyId?: string;
}

/** A rule that a call of an agent's own tool must satisfy before it runs. */
export interface ToolSecurityPolicy {
  readonly id: string;
  readonly name: string;
  readonly description: string;
  check(toolId: string, input: unknown, context: PolicyCheckContext): Promise<PolicyCheckResult>;
}
