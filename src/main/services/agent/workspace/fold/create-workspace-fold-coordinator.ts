/*
 * Builds the coordinator of folds and supplies the step that needs the vault itself: making sure
 * of the workspace's root there and finding the region that belongs to the project. The other
 * steps are passed on as given.
 */
import type { UserVault } from "../../../../database/vault/open-user-vault.ts";
import { getVaultCommitGate } from "../../../vault/write-gate/get-vault-commit-gate.ts";
import type { FoldedWorkspace } from "./workspace-fold-coordinator.ts";
import { WorkspaceFoldCoordinator, type WorkspaceFoldDeps } from "./workspace-fold-coordinator.ts";

export interface WorkspaceFoldCoordinatorOptions {
  readonly getWorkspace: (workspaceId: string) => Promise<FoldedWorkspace | null>;
  readonly getVaultDb: (vaultId: string) => Promise<Pick<UserVault, "connect" | "write">>;
  readonly submitReconcile: WorkspaceFoldDeps["submitReconcile"];
  readonly noteFolded: WorkspaceFoldDeps["noteFolded"];
  readonly debounceMs?: number | undefined;
}

export function createWorkspaceFoldCoordinator({
  getWorkspace,
  getVaultDb,
  submitReconcile,
  noteFolded,
  debounceMs,
}: WorkspaceFoldCoordinatorOptions): WorkspaceFoldCoordinator {
  const gate = getVaultCommitGate();
  return new WorkspaceFoldCoordinator(
    {
      loadWorkspace: getWorkspace,
      submitReconcile,
      noteFolded,
      async seatAndResolveRegion({ vaultId, ...project }) {
        const { resolveWorkspaceRegionTarget, seatWorkspaceRoot } = await import(
          "./workspace-region-target.ts"
        );
        // Opened before the gate is taken, so a slow or failing opening holds up nobody else.
        const vault = await getVaultDb(vaultId);
        // Stands outside the try, because a gate that was not acquired must not be released.
        await gate.acquire(vaultId, "auto");
        try {
          // Both steps share one write, and the root is seated before the region is looked up.
          // Without the await, the gate would be released while the write still runs.
          return await vault.write((rows) => {
            seatWorkspaceRoot(rows, project);
            return resolveWorkspaceRegionTarget(rows, project.projectId);
          });
        } finally {
          gate.release(vaultId);
        }
      },
    },
    debounceMs,
  );
}
