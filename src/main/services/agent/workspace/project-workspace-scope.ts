import type { DatastoreScope } from "../../../database/context/datastore-scope.ts";
import { PROJECT_WORKSPACE_THREAD_ID } from "../../../database/schemas/agent-workspace/project-workspace-thread-id.ts";
import { toVaultId } from "../../../database/vault-names.ts";
import { buildScopeAuthority } from "../memory/scope/build-scope-authority.ts";
import { computeScopeLockHash } from "../memory/scope/compute-scope-lock-hash.ts";

export interface OfProjectWorkspace {
  readonly vaultId: string;
  /** The project's row, written as a decimal string. */
  readonly projectId: string;
}

/** Under which a project's workspace is kept. It has to stay the same: a second one would replace its files in the vault. */
export function toProjectWorkspaceScope(
  { vaultId, projectId }: OfProjectWorkspace,
  datastoreScope: DatastoreScope | undefined,
) {
  const scope = { projectId };
  const authority = buildScopeAuthority({
    requestedScopeParams: scope,
    effectiveScopeParams: scope,
    ...(datastoreScope && { datastoreScope }),
  });
  return {
    vaultId: toVaultId(vaultId),
    threadId: PROJECT_WORKSPACE_THREAD_ID,
    projectId,
    scopeLockHash: computeScopeLockHash(authority),
  };
}
