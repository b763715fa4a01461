import type { DatastoreScope } from "../../../../database/context/datastore-scope.ts";
import { parseProjectAgentId } from "../../../../database/context/project-agent-id.ts";
import type { ScopeAuthority } from "../../memory/scope/build-scope-authority.ts";
import { type ProjectCoverage, resolveProjectCoverage } from "../../memory/scope/resolve-project-coverage.ts";
import { resolveThreadScopeAuthority } from "../../memory/scope/resolve-thread-scope-authority.ts";
import type { ScopeParams } from "../../memory/scope/scope-params.ts";
import type { ThreadAuthority } from "../thread-authority.ts";

export interface RuntimeScopeRequest {
  readonly agentId: string;
  readonly vaultId: string;
  readonly threadId: string;
  readonly requestedScopeParams?: ScopeParams | undefined;
}

export interface RuntimeScopeAuthority {
  /** What the run may read. */
  readonly scopeParams: ScopeParams;
  readonly datastoreScope?: DatastoreScope;
  readonly scopeAuthority: ScopeAuthority;
}

/** What a run may read. Whoever took the question has narrowed its conversation already, which stays as it is. */
export async function resolveRuntimeScopeAuthority(
  { agentId, vaultId, threadId, requestedScopeParams }: RuntimeScopeRequest,
  threads: Pick<ThreadAuthority, "resolveAgentProjectId" | "getParsedThreadScopeLock">,
): Promise<RuntimeScopeAuthority> {
  const boundProjectId = await threads.resolveAgentProjectId(agentId, vaultId);
  if (boundProjectId === null && parseProjectAgentId(agentId)) {
    throw new Error(`Project agent ${agentId} is not valid for vault ${vaultId || "<missing>"}`);
  }
  const existingLock = await threads.getParsedThreadScopeLock(threadId);
  const projectId = boundProjectId ?? requestedScopeParams?.projectId ?? existingLock?.projectId;
  const { scopeParams, datastoreScope, scopeAuthority } = await resolveThreadScopeAuthority(
    {
      vaultId,
      threadId,
      existingLock,
      requestedScopeParams: requestedScopeParams ?? {},
      ...(requestedScopeParams && { originalRequestedScopeParams: requestedScopeParams }),
      ...(projectId != null && { resolvedProjectId: String(projectId) }),
    },
    { resolveProjectCoverage: resolveProjectCoverageForRun, persistLock: async (_id, lock) => lock },
    { createLockIfMissing: false, throwOnEmptyProjectDatastores: false, receiptRequestedScope: "original" },
  );
  return { scopeParams: scopeParams ?? {}, ...(datastoreScope && { datastoreScope }), scopeAuthority };
}

/** Fails where it can't be told what the project covers. */
export async function resolveProjectCoverageForRun(
  vaultId: string,
  projectId: string,
): Promise<ProjectCoverage> {
  if (!vaultId) throw new Error(`Cannot resolve project scope for project ${projectId}: vaultId missing`);
  return resolveProjectCoverage(vaultId, projectId, "project scope");
}
