import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import { messageOf } from "../../../../libs/message-of.ts";
import type { AgentWorkspaceService } from "../../workspace/agent-workspace-service.ts";
import type { AgentWorkspaces } from "../../workspace/agent-workspaces.ts";

interface FilesToCopy {
  readonly from: string;
  readonly to: string;
  /** Those of questions that don't go along. */
  readonly leftOutGrantIds?: ReadonlySet<string>;
}

const logger = OTelLoggerFactory.getLogger("kestrune.services.agent.engine.threads");

const GRANTS = `
  SELECT DISTINCT attachment.value ->> 'grantId' AS grantId
  FROM agent_messages, json_each(attachments) AS attachment
  WHERE thread_id = ? AND attachment.value ->> 'grantId' IS NOT NULL`;

/**
 * Lets one conversation read what was attached to another. Whoever takes a permission back does so for both. Never fails: a
 * conversation can go on without files.
 */
export async function copyAttachedFiles(
  workspaces: Pick<AgentWorkspaces, "open"> | undefined,
  files: FilesToCopy,
): Promise<void> {
  try {
    if (workspaces) await copyFiles(await workspaces.open(), files);
  } catch (error) {
    const details = { threadId: files.to, error: messageOf(error) };
    logger.warn("Files can't be read where their conversation goes on", details);
  }
}

async function copyFiles(
  workspaces: AgentWorkspaceService,
  { from, to, leftOutGrantIds = new Set() }: FilesToCopy,
): Promise<void> {
  for (const workspace of await workspaces.listThreadWorkspaces(from)) {
    const { workspaceId, vaultId, projectId, scopeLockHash, mode, expiresAt } = workspace;
    const files = (await workspaces.listManifest(workspaceId)).filter(
      ({ revokedAt, grantId }) => revokedAt === null && !leftOutGrantIds.has(grantId),
    );
    if (files.length === 0) continue;
    const scope = { vaultId, projectId, scopeLockHash, threadId: to };
    const copy = await workspaces.ensureWorkspace({ ...scope, mode, expiresAt });
    for (const { logicalPath, ...file } of files) {
      const { bytes } = await workspaces.readManifestFile({ workspaceId, logicalPath });
      const { attachmentId, grantId, sourceKind, custodyTier, mimeType, originalName, resourceUri } = file;
      await workspaces.materializeAttachment({
        ...{ workspaceId: copy.workspaceId, attachmentId, grantId, sourceKind, custodyTier, bytes },
        ...{ mimeType, originalName, resourceUri },
      });
    }
  }
}

/** What copying them would let another conversation read. */
export async function nameAttachedFiles(
  workspaces: AgentWorkspaceService,
  threadId: string,
): Promise<string[]> {
  const names = new Set<string>();
  for (const { workspaceId } of await workspaces.listThreadWorkspaces(threadId)) {
    for (const { originalName, logicalPath, revokedAt } of await workspaces.listManifest(workspaceId)) {
      if (revokedAt === null) names.add(originalName ?? logicalPath);
    }
  }
  return [...names];
}

/** Under which the files of a conversation's questions are kept. */
export function listGrantIds(connection: QueryConnection, threadId: string): Set<string> {
  return new Set(connection.all<{ grantId: string }>(GRANTS, threadId).map(({ grantId }) => grantId));
}
