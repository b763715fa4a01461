import { toVaultId } from "../../../../database/vault-names.ts";
import type { ActionInvocationContext } from "../../../action-registry/action-definition.ts";
import { checkActionVaultAccess } from "../../../action-registry/check-action-vault-access.ts";
import { getFlagCache } from "../../../settings/flag-cache.ts";
import type { AgentWorkspace } from "../agent-workspace.ts";
import type { OfProjectWorkspace } from "../project-workspace-scope.ts";

export type ResolveProjectWorkspace = (
  project: OfProjectWorkspace,
  invocation: ActionInvocationContext,
) => Promise<Pick<AgentWorkspace, "workspaceId"> | null>;

const FEATURE_FLAG = "agent-workspace-enabled";

/** Why nobody, or not this caller, may use workspaces of the vault. */
export function findAccessDenial(
  vaultId: string,
  invocation: ActionInvocationContext,
): "feature-disabled" | "vault-access-denied" | undefined {
  if (!getFlagCache().isEnabled(FEATURE_FLAG)) return "feature-disabled";
  return checkActionVaultAccess(toVaultId(vaultId), invocation).allowed ? undefined : "vault-access-denied";
}

/** The project that the caller works for. Projects of different vaults have the same ids. */
export function findBoundProject({ ctx }: ActionInvocationContext): OfProjectWorkspace | undefined {
  const { vaultId, projectId } = ctx.capabilities.data.datastoreScope ?? {};
  return vaultId === undefined || projectId === undefined ? undefined : { vaultId, projectId };
}

export function isSameProject(one: OfProjectWorkspace, other: OfProjectWorkspace): boolean {
  return toVaultId(one.vaultId) === toVaultId(other.vaultId) && one.projectId === other.projectId;
}

/** Finds the workspace, or says why the caller may not write there. Nobody but the project's own agent may. */
export async function authorizeWorkspaceWrite(
  project: OfProjectWorkspace,
  invocation: ActionInvocationContext,
  resolveProjectWorkspace: ResolveProjectWorkspace,
): Promise<{ readonly workspaceId: string } | { readonly denial: string }> {
  const denial = findAccessDenial(project.vaultId, invocation);
  if (denial) return { denial };
  const bound = findBoundProject(invocation);
  if (!bound || !isSameProject(bound, project)) return { denial: "project-scope-denied" };
  const workspace = await resolveProjectWorkspace(project, invocation);
  return workspace ? { workspaceId: workspace.workspaceId } : { denial: "workspace-not-found" };
}
