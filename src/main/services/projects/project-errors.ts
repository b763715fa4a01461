import { SCOPE_WIDENING_REQUIRES_CONFIRMATION } from "../../../../shared/channels/projects.ts";
import { SubSystemError } from "../../interfaces/SubSystem/base/sub-system-error.ts";
import { messageOf } from "../../libs/message-of.ts";
import { readFailure } from "../agent/errors/failure.ts";

// Each can be told by `is` after it has crossed the border of a request, which costs an error its class.

/** Nothing was deleted: it can be tried again. */
export class AgentDeleteFailedError extends Error {
  override readonly name = "AgentDeleteFailedError";
  readonly code = "AGENT_DELETE_FAILED";
  readonly isFatal = false;
  readonly agentId: string;

  constructor(agentId: string, cause: unknown) {
    super(`Failed to delete project agent '${agentId}': ${messageOf(cause)}`, { cause });
    this.agentId = agentId;
  }

  static is(value: unknown): value is AgentDeleteFailedError {
    return isNamed(value, "AgentDeleteFailedError", "AGENT_DELETE_FAILED");
  }
}

/** The project is left without its agent until it is deleted once more. */
export class ProjectDeleteCascadeError extends Error {
  override readonly name = "ProjectDeleteCascadeError";
  readonly code = "PROJECT_DELETE_CASCADE_FAILED";
  readonly isFatal = false;
  readonly vaultId: string;
  readonly projectId: number;

  constructor(vaultId: string, projectId: number, cause: unknown) {
    super(
      `Project ${projectId} (vault=${vaultId}) cascade delete failed after agent removal: ${messageOf(cause)}`,
      { cause },
    );
    this.vaultId = vaultId;
    this.projectId = projectId;
  }

  static is(value: unknown): value is ProjectDeleteCascadeError {
    return isNamed(value, "ProjectDeleteCascadeError", "PROJECT_DELETE_CASCADE_FAILED");
  }
}

/** The user has to agree before conversations may read more. The window shows which ones. */
export class ScopeWideningRequiresConfirmationError extends SubSystemError {
  readonly code = SCOPE_WIDENING_REQUIRES_CONFIRMATION;
  readonly isFatal = false;
  readonly projectId: number;
  readonly affectedThreadIds: readonly string[];
  readonly unlockedThreadIds: readonly string[];

  constructor(
    projectId: number,
    affectedThreadIds: readonly string[],
    unlockedThreadIds: readonly string[] = [],
  ) {
    const locked = affectedThreadIds.length;
    const pending = unlockedThreadIds.length;
    super(
      `Adding this scope rule would impact ${locked + pending} active thread(s) on project ${projectId} (${locked} locked, ${pending} pending); supply a confirmationToken or remove the proposal.`,
      "project-subsystem",
      { projectId, affectedThreadIds, unlockedThreadIds },
    );
    this.projectId = projectId;
    this.affectedThreadIds = affectedThreadIds;
    this.unlockedThreadIds = unlockedThreadIds;
  }

  static is(value: unknown): value is ScopeWideningRequiresConfirmationError {
    return isNamed(value, "ScopeWideningRequiresConfirmationError", SCOPE_WIDENING_REQUIRES_CONFIRMATION);
  }
}

function isNamed(value: unknown, name: string, code: string): boolean {
  const failure = readFailure(value);
  return failure.name === name && failure.code === code;
}
