import { z } from "zod";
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

/** Nothing tells models the id of their project. */
export const ProjectIdSchema = z
  .string()
  .min(1)
  .optional()
  .describe("The id of the project that this run is bound to, which is meant without it as well.");

/** Which project is meant, and whether it is the one that the caller works for. */
export function resolveProject(
  { vaultId, projectId }: Partial<OfProjectWorkspace> & Pick<OfProjectWorkspace, "vaultId">,
  { ctx }: ActionInvocationContext,
): { readonly project: OfProjectWorkspace; readonly binding: "own" | "other" | "none" } {
  const { datastoreScope: scope } = ctx.capabilities.data;
  const project = { vaultId, projectId: projectId ?? scope?.projectId ?? "" };
  if (scope?.projectId === undefined) return { project, binding: "none" };
  // Projects of different vaults have the same ids.
  const isOwn = toVaultId(scope.vaultId) === toVaultId(vaultId) && scope.projectId === project.projectId;
  return { project, binding: isOwn ? "own" : "other" };
}

/** Finds the workspace, or says why the caller may not write there. Nobody but the project's own agent may. */
export async function authorizeWorkspaceWrite(
  { project, binding }: ReturnType<typeof resolveProject>,
  invocation: ActionInvocationContext,
  resolveProjectWorkspace: ResolveProjectWorkspace,
): Promise<{ readonly workspaceId: string } | { readonly denial: string }> {
  const denial = findAccessDenial(project.vaultId, invocation);
  if (denial) return { denial };
  if (binding !== "own") return { denial: "project-scope-denied" };
  const workspace = await resolveProjectWorkspace(project, invocation);
  return workspace ? { workspaceId: workspace.workspaceId } : { denial: "workspace-not-found" };
}
