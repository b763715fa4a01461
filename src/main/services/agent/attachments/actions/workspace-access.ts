import { isVaultAllowed } from "../../../../database/context/is-vault-allowed.ts";
import { PROJECT_WORKSPACE_THREAD_ID } from "../../../../database/schemas/agent-workspace/project-workspace-thread-id.ts";
import type { ActionInvocationContext } from "../../../action-registry/action-definition.ts";
import { getFlagCache } from "../../../settings/flag-cache.ts";
import type { AskingScope } from "../../memory/attachments/attachment-scope.ts";
import { buildScopeAuthority } from "../../memory/scope/build-scope-authority.ts";
import { toScopeParams } from "../../memory/scope/scope-params.ts";
import type { AgentWorkspace, WorkspaceManifestEntry } from "../../workspace/agent-workspace.ts";
import { toProjectWorkspaceScope } from "../../workspace/project-workspace-scope.ts";
import type { AttachmentServices } from "./attachment-action-deps.ts";
import type { RunScope } from "./run-scopes.ts";

const FEATURE = "agent-workspace-enabled";
const PLACE = ["vaultId", "threadId", "projectId"] as const;

type Invocation = Pick<ActionInvocationContext, "ctx" | "surface">;
type Place = Partial<Pick<AgentWorkspace, "vaultId" | "threadId" | "projectId">>;

/** Doesn't tell whether there is such a workspace. */
export class WorkspaceUnavailableError extends Error {
  override readonly name = "WorkspaceUnavailableError";

  constructor() {
    super("Workspace is not available");
  }
}

export async function requireAccessibleWorkspace(
  workspaceId: string,
  invocation: Invocation,
  run: RunScope | undefined,
  { workspaceService }: AttachmentServices,
): Promise<AgentWorkspace> {
  const workspace = getFlagCache().isEnabled(FEATURE)
    ? await workspaceService.getWorkspace(workspaceId)
    : null;
  if (!workspace || !isAccessible(workspace, invocation, run)) throw new WorkspaceUnavailableError();
  return workspace;
}

/** A workspace of the caller's own conversation, where it has any. */
export async function findOwnWorkspace(
  invocation: Invocation,
  run: RunScope | undefined,
  { workspaceService }: AttachmentServices,
): Promise<AgentWorkspace | null> {
  const { vaultId, threadId, projectId = null } = findCallersPlace(invocation, run);
  if (!getFlagCache().isEnabled(FEATURE) || !vaultId || !threadId) throw new WorkspaceUnavailableError();
  const workspace = await workspaceService.findFirstWorkspace({ vaultId, threadId, projectId });
  return workspace && isAccessible(workspace, invocation, run) ? workspace : null;
}

/** Each workspace of a conversation stands for all of them, so that callers need to know of one only. */
export async function listFiles(
  workspace: AgentWorkspace,
  { workspaceService }: AttachmentServices,
): Promise<WorkspaceManifestEntry[]> {
  if (workspace.threadId !== PROJECT_WORKSPACE_THREAD_ID) return workspaceService.listAttached(workspace);
  const entries = await workspaceService.listManifest(workspace.workspaceId);
  return entries.filter(({ revokedAt }) => revokedAt === null);
}

/** The files that the agent of the caller's project has written, where there are any. */
export async function findProjectWorkspace(
  invocation: Invocation,
  run: RunScope | undefined,
  { workspaceService }: AttachmentServices,
): Promise<AgentWorkspace | null> {
  const { vaultId, projectId } = findCallersPlace(invocation, run);
  if (!vaultId || !projectId) return null;
  const { datastoreScope } = invocation.ctx.capabilities.data;
  return workspaceService.findWorkspace(toProjectWorkspaceScope({ vaultId, projectId }, datastoreScope));
}

/** Under which scope the files of a workspace are read. */
export function deriveAskingScope(
  { vaultId, projectId }: Pick<AgentWorkspace, "vaultId" | "projectId">,
  { ctx }: Invocation,
  run: RunScope | undefined,
): AskingScope {
  if (run) {
    const { scopeAuthority, effectiveScopeParams = {} } = run;
    return { scopeAuthority, effectiveScopeParams, effectiveVaultId: vaultId };
  }
  const { datastoreScope } = ctx.capabilities.data;
  const ofWorkspace = projectId === null ? {} : { projectId };
  const effectiveScopeParams = datastoreScope ? toScopeParams(datastoreScope) : ofWorkspace;
  const scopeAuthority = buildScopeAuthority({
    requestedScopeParams: effectiveScopeParams,
    effectiveScopeParams,
    ...(datastoreScope && { datastoreScope }),
  });
  return { scopeAuthority, effectiveScopeParams, effectiveVaultId: vaultId };
}

function isAccessible(workspace: AgentWorkspace, invocation: Invocation, run: RunScope | undefined): boolean {
  const { ctx, surface } = invocation;
  const { activeVaultId } = ctx.environment;
  const place = findCallersPlace(invocation, run);
  // What a project's agent writes serves all conversations of the project, and no other.
  const isOfProject = workspace.threadId === PROJECT_WORKSPACE_THREAD_ID;
  const parts = isOfProject ? PLACE.filter((part) => part !== "threadId") : PLACE;
  const isElsewhere = parts.some((part) => place[part] && place[part] !== workspace[part]);
  const isOwner = ctx.type === "user" && surface === "in-app";
  return (
    workspace.status === "active" &&
    isVaultAllowed(workspace.vaultId, ctx.capabilities.data.allowedVaults) &&
    (!activeVaultId || activeVaultId === workspace.vaultId) &&
    !isElsewhere &&
    Boolean(place.projectId || (!isOfProject && place.threadId) || isOwner)
  );
}

/** The context of an ordinary conversation names nothing, but its run is known. */
function findCallersPlace({ ctx }: Invocation, run: RunScope | undefined): Place {
  const { datastoreScope } = ctx.capabilities.data;
  return {
    vaultId: datastoreScope?.vaultId ?? run?.vaultId,
    threadId: datastoreScope?.threadId ?? run?.threadId,
    projectId: datastoreScope?.projectId ?? run?.projectId,
  };
}
