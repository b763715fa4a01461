/*
 * Joins the actions that change a project's files with the coordinator that carries them into the
 * vault. Both use the same workspace service: an action changes a file and reports it, and the
 * report becomes a signal to the coordinator, which reads the workspace again through that
 * service.
 */
import type { ActionDefinition } from "../../../action-registry/action-definition.ts";
import type { ResolveProjectWorkspace } from "../actions/authorize-workspace-access.ts";
import {
  createWorkspaceDeleteAction,
  createWorkspaceEditAction,
  createWorkspaceMoveAction,
  createWorkspaceWriteAction,
  type WorkspaceFileActionOptions,
} from "../actions/workspace-file-actions.ts";
import type { AgentWorkspaceService } from "../agent-workspace-service.ts";
import {
  createWorkspaceFoldCoordinator,
  type WorkspaceFoldCoordinatorOptions,
} from "./create-workspace-fold-coordinator.ts";
import type { WorkspaceFoldCoordinator } from "./workspace-fold-coordinator.ts";

/**
 * The two omitted options are filled from workspaceService below, so a caller cannot pair the
 * actions with the records of another service.
 */
export interface WorkspaceFoldOptions
  extends Omit<WorkspaceFoldCoordinatorOptions, "getWorkspace" | "noteFolded"> {
  readonly workspaceService: Pick<
    AgentWorkspaceService,
    | ("writeWorkspaceFile" | "editWorkspaceFile")
    | ("moveWorkspaceFile" | "deleteWorkspaceFile" | "readManifestFile" | "getWorkspace" | "noteFolded")
  >;
  readonly resolveProjectWorkspace: ResolveProjectWorkspace;
}

/** Lets projects' agents write files, and carries these into their vaults. */
export function createWorkspaceFold({
  workspaceService,
  resolveProjectWorkspace,
  ...options
}: WorkspaceFoldOptions): {
  readonly actions: ActionDefinition[];
  readonly coordinator: WorkspaceFoldCoordinator;
} {
  const coordinator = createWorkspaceFoldCoordinator({
    ...options,
    // Looked up on the service at each call, which also keeps its this.
    getWorkspace: (workspaceId) => workspaceService.getWorkspace(workspaceId),
    noteFolded: (...folded) => workspaceService.noteFolded(...folded),
  });
  const governed: WorkspaceFileActionOptions = {
    workspaceService,
    resolveProjectWorkspace,
    // The file comes without its folder's path, so this is read from the record. The workspace has
    // to exist, since a null would throw here.
    async keepPresentText(file) {
      const { keepPresentText } = await import("./keep-present-text.ts");
      const { rootPath } = (await workspaceService.getWorkspace(file.workspaceId))!;
      await keepPresentText({ ...file, rootPath }, { getVaultDb: options.getVaultDb, coordinator });
    },
    // Passes on the same three ids as foldLeftovers does, so a change made now and one left from
    // an earlier run take the same way.
    onWriteCommitted: ({ vaultId, projectId, workspaceId }) =>
      coordinator.signal(vaultId, projectId, workspaceId),
  };
  // All four get the same options, so they share one way to find a workspace and one coordinator
  // to signal.
  const actions = [
    createWorkspaceWriteAction(governed),
    createWorkspaceEditAction(governed),
    createWorkspaceMoveAction(governed),
    createWorkspaceDeleteAction(governed),
  ];
  return { actions, coordinator };
}
