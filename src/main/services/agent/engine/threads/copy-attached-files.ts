import type { AgentWorkspaceService } from "../../workspace/agent-workspace-service.ts";

/** Lets one conversation read what was attached to another. Whoever takes a permission back does so for both. */
export async function copyAttachedFiles(
  workspaces: AgentWorkspaceService,
  { from, to }: { readonly from: string; readonly to: string },
): Promise<void> {
  const attached = (await workspaces.listThreadWorkspaces()).filter(({ threadId }) => threadId === from);
  for (const { workspaceId, vaultId, projectId, scopeLockHash, mode, expiresAt } of attached) {
    const scope = { vaultId, projectId, scopeLockHash, threadId: to };
    const copy = await workspaces.ensureWorkspace({ ...scope, mode, expiresAt });
    const files = await workspaces.listManifest(workspaceId);
    for (const { logicalPath, ...file } of files.filter(({ revokedAt }) => revokedAt === null)) {
      const { bytes } = await workspaces.readManifestFile({ workspaceId, logicalPath });
      const { attachmentId, grantId, sourceKind, custodyTier, mimeType, originalName, resourceUri } = file;
      await workspaces.materializeAttachment({
        ...{ workspaceId: copy.workspaceId, attachmentId, grantId, sourceKind, custodyTier, bytes },
        ...{ mimeType, originalName, resourceUri },
      });
    }
  }
}
