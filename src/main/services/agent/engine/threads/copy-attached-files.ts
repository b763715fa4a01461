/*
 * Copies the files of one conversation into the workspace of another, and reads from the database
 * which grants a conversation's messages name. copyAttachedFiles opens the workspaces, copyFiles
 * goes through the source's files, and copyFile reads the bytes of one and stores them under the
 * other thread. orWarn stands around the whole and around each file: one unreadable file costs
 * only itself, while a failed opening or listing ends the copying with a single warning. What
 * listGrantIds returns has the form that leftOutGrantIds takes.
 */
import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import { messageOf } from "../../../../libs/message-of.ts";
import type { WorkspaceManifestEntry } from "../../workspace/agent-workspace.ts";
import type { AgentWorkspaceService } from "../../workspace/agent-workspace-service.ts";
import type { AgentWorkspaces } from "../../workspace/agent-workspaces.ts";
import { ConversationFiles } from "../../workspace/conversation-files.ts";

interface FilesToCopy {
  readonly from: string;
  readonly to: string;
  /** Those of questions that don't go along. */
  readonly leftOutGrantIds?: ReadonlySet<string>;
}

const logger = OTelLoggerFactory.getLogger("kestrune.services.agent.engine.threads");

/**
 * json_each makes a row of each attachment, and messages without attachments add none. Attachments
 * that carry no grantId yield NULL and are dropped, and a grant named by several messages comes
 * once.
 */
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
  // The workspaces are opened inside the callback, so that a failure to open them becomes a
  // warning too. Without workspaces there is nothing to do.
  if (workspaces) await orWarn(files.to, async () => copyFiles(await workspaces.open(), files));
}

async function copyFiles(
  workspaces: AgentWorkspaceService,
  { from, to, leftOutGrantIds }: FilesToCopy,
): Promise<void> {
  for (const file of await workspaces.listFilesOfThread(from)) {
    if (leftOutGrantIds?.has(file.grantId)) continue;
    // Somebody may have deleted one of them from the disk.
    await orWarn(to, () => copyFile(workspaces, file, to));
  }
}

async function copyFile(
  workspaces: AgentWorkspaceService,
  { workspaceId, logicalPath, materializedAt: now, ...file }: WorkspaceManifestEntry,
  threadId: string,
): Promise<void> {
  const { workspace, bytes } = await workspaces.readManifestFile({ workspaceId, logicalPath });
  const { vaultId, projectId, scopeLockHash, mode, expiresAt } = workspace;
  // The same place as the source's but for the thread. Mode and expiry are handed on as well, so
  // the copy isn't asked to outlive the original.
  const place = { vaultId, projectId, scopeLockHash, threadId };
  const copy = await workspaces.ensureWorkspace({ ...place, mode, expiresAt });
  const { attachmentId, grantId, sourceKind, custodyTier, mimeType, originalName, resourceUri } = file;
  // The grantId stays that of the source, which is what ties both copies to one permission. The
  // time passed as now is the source's materializedAt, not the time of copying.
  await workspaces.materializeAttachment({
    workspaceId: copy.workspaceId,
    attachmentId,
    grantId,
    sourceKind,
    custodyTier,
    bytes,
    now,
    mimeType,
    originalName,
    resourceUri,
  });
}

async function orWarn(threadId: string, work: () => Promise<void>): Promise<void> {
  try {
    await work();
  } catch (error) {
    const details = { threadId, error: messageOf(error) };
    logger.warn("Files can't be read where their conversation goes on", details);
  }
}

/** What copying them would let another conversation read. */
export async function nameAttachedFiles(
  workspaces: AgentWorkspaceService,
  threadId: string,
): Promise<string[]> {
  const files = await new ConversationFiles(workspaces).listAttached(threadId);
  // Two files of the same name are named once, so the length of this list isn't the number of
  // files.
  return [...new Set(files.map(({ name }) => name))];
}

/** Under which the files of a conversation's questions are kept. */
export function listGrantIds(connection: QueryConnection, threadId: string): Set<string> {
  return new Set(connection.all<{ grantId: string }>(GRANTS, threadId).map(({ grantId }) => grantId));
}
