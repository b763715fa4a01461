import { readFailure } from "./failure.ts";

// Each can be told by `is` after it has crossed the border of a worker or a request, which costs an error its class.

/** A project's agent is in none of the stored agents. */
export class ProjectAgentMissingError extends Error {
  override readonly name = "ProjectAgentMissingError";
  readonly code = "PROJECT_AGENT_MISSING";
  readonly isFatal = false;
  readonly retryable = false;
  /** "project:<vaultId>:<projectId>" */
  readonly computedAgentId: string;
  readonly diagnostic: string;

  constructor(computedAgentId: string, diagnostic: string) {
    super(`Project agent '${computedAgentId}' not found in actors.db: ${diagnostic}`);
    this.computedAgentId = computedAgentId;
    this.diagnostic = diagnostic;
  }

  static is(value: unknown): value is ProjectAgentMissingError {
    return (
      value instanceof ProjectAgentMissingError ||
      isNamed(value, "ProjectAgentMissingError", "PROJECT_AGENT_MISSING")
    );
  }
}

/** It can't be told which agent a thread belongs to. The user can give it another one. */
export class ThreadAgentResolutionError extends Error {
  override readonly name = "ThreadAgentResolutionError";
  readonly code = "THREAD_AGENT_RESOLUTION_FAILED";
  readonly isFatal = false;
  readonly retryable = false;
  readonly threadId: string;
  /** The agent that began the thread; null when the thread itself is missing. */
  readonly agentId: string | null;
  readonly diagnostic: string;

  constructor(threadId: string, agentId: string | null, diagnostic: string) {
    const agent = agentId === null ? "" : ` agent=${agentId}`;
    super(`Thread agent binding could not be resolved (thread=${threadId}${agent}: ${diagnostic})`);
    this.threadId = threadId;
    this.agentId = agentId;
    this.diagnostic = diagnostic;
  }

  static is(value: unknown): value is ThreadAgentResolutionError {
    return (
      value instanceof ThreadAgentResolutionError ||
      isNamed(value, "ThreadAgentResolutionError", "THREAD_AGENT_RESOLUTION_FAILED")
    );
  }
}

/** Somebody tried to move an agent to another project or vault, which is a mistake in the program. */
export class AgentBindingImmutableError extends Error {
  override readonly name = "AgentBindingImmutableError";
  readonly code = "AGENT_BINDING_IMMUTABLE";
  readonly isFatal = true;
  readonly agentId: string;
  readonly field: "project_id" | "vault_id";

  constructor(agentId: string, field: "project_id" | "vault_id") {
    super(
      `Cannot mutate '${field}' on agent '${agentId}' — agent identity binding is immutable. See plan 2026-04-27-002 R7.`,
    );
    this.agentId = agentId;
    this.field = field;
  }

  static is(value: unknown): value is AgentBindingImmutableError {
    return (
      value instanceof AgentBindingImmutableError ||
      isNamed(value, "AgentBindingImmutableError", "AGENT_BINDING_IMMUTABLE")
    );
  }
}

function isNamed(value: unknown, name: string, code: string): boolean {
  const failure = readFailure(value);
  return failure.name === name && failure.code === code;
}
