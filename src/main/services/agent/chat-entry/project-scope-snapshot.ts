import type { StreamChatRequest } from "../../../../../shared/agent/stream-chat.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { ScopeOfRequest } from "../memory/scope/lock-thread-scope.ts";
import { type ProjectCoverage, resolveProjectCoverage } from "../memory/scope/resolve-project-coverage.ts";
import type { ThreadScopeLock } from "../memory/scope/thread-scope-lock.ts";

/** What a message asks to read. */
export interface AskedScope {
  readonly scope: ScopeOfRequest;
  readonly project?: ProjectCoverage;
}

const logger = OTelLoggerFactory.getLogger("kestrune.subsystem.agent-subsystem");

/**
 * In a project, a message asks for what the project covers now, within what the conversation was limited to before: a lock
 * that names no datastores would leave the conversation open to all.
 */
export async function materializeProjectScopeForLock({
  threadId,
  vaultId,
  scopeParams = {},
}: Pick<StreamChatRequest, "threadId" | "vaultId" | "scopeParams">): Promise<AskedScope> {
  if (!scopeParams.projectId) return { scope: scopeParams };
  const projectId = String(scopeParams.projectId);
  const project = await resolveProjectCoverageForLock(vaultId, projectId);
  const scope = (lock: ThreadScopeLock | null) => {
    const datastoreIds = capProjectDatastoreIdsToExistingLock(project.datastoreIds, lock, projectId);
    logger.debug("Resolved project datastore snapshot for scope lock", {
      threadId,
      projectId,
      datastoreCount: datastoreIds.length,
      mode: describeMode(lock, datastoreIds.length < project.datastoreIds.length),
    });
    return { ...scopeParams, projectId, datastoreIds };
  };
  return { scope, project };
}

async function resolveProjectCoverageForLock(
  vaultId: string | undefined,
  projectId: string,
): Promise<ProjectCoverage> {
  if (!vaultId)
    throw new Error(`Cannot resolve project scope lock for project ${projectId}: vaultId missing`);
  const project = await resolveProjectCoverage(vaultId, projectId);
  if (project.datastoreIds.length === 0) {
    throw new Error(`Project scope resolution failed for project ${projectId}: no datastores resolved`);
  }
  return project;
}

function capProjectDatastoreIdsToExistingLock(
  ids: readonly string[],
  lock: ThreadScopeLock | null,
  projectId: string,
): readonly string[] {
  if (lock?.projectId && lock.projectId !== projectId) {
    throw new Error(
      `Project scope lock mismatch: thread locked to project ${lock.projectId}, agent bound to project ${projectId}`,
    );
  }
  const allowed = lock?.datastoreIds;
  if (!allowed) return ids;
  const capped = ids.filter((id) => allowed.includes(id));
  if (capped.length === 0) {
    throw new Error(
      `Project scope resolution failed for project ${projectId}: live scope has no datastores inside the existing thread lock`,
    );
  }
  return capped;
}

function describeMode(lock: ThreadScopeLock | null, isCapped: boolean): string {
  if (!lock) return "create";
  if (!lock.datastoreIds) return "legacy-upgrade";
  return isCapped ? "thread-cap" : "refresh";
}
