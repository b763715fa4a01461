import { join } from "node:path";
import type { AttachedFile, ConversationFile } from "../../../../../shared/agent/conversation-file.ts";
import type { MessageAttachment } from "../../../../../shared/agent/message-attachment.ts";
import type { WorkspaceManifestEntry } from "./agent-workspace.ts";
import type { AgentWorkspaceService } from "./agent-workspace-service.ts";

export interface OfProject {
  readonly vaultId: string;
  readonly projectId: string;
}

/** Shows people the files that agents have. */
export class ConversationFiles {
  readonly #workspaces: AgentWorkspaceService;

  constructor(workspaces: AgentWorkspaceService) {
    this.#workspaces = workspaces;
  }

  /** What a project's agent has written, the latest first. */
  async listWritten(project: OfProject): Promise<ConversationFile[]> {
    const files: ConversationFile[] = [];
    for (const { workspaceId, rootPath } of await this.#workspaces.listProjectWorkspaces(project)) {
      const entries = await this.#workspaces.listManifest(workspaceId);
      const present = entries.filter(({ revokedAt }) => revokedAt === null);
      files.push(...present.map((entry) => describeFile(rootPath, entry)));
    }
    return files.sort((one, other) => other.changedAt - one.changedAt);
  }

  /** What the agent of a conversation can read of all that was attached to it, or to the one from which it goes on. */
  async listAttached(threadId: string): Promise<MessageAttachment[]> {
    const files = new Map<string, MessageAttachment>();
    for (const entry of await this.#workspaces.listFilesOfThread(threadId)) {
      // Earlier versions stored a file anew with each attempt at an answer.
      files.set(`${entry.byteCount} ${entry.originalName}`, toMessageAttachment(entry));
    }
    return [...files.values()];
  }

  /** Null where the file is gone, or the permission to read it was taken back. */
  async findAttached(grantId: string): Promise<ConversationFile | null> {
    const found = await this.#workspaces.findFileOfGrant(grantId);
    return found && describeFile(found.workspace.rootPath, found.entry);
  }

  /** With its content, for a question that is asked again. */
  async readAttached(grantId: string): Promise<AttachedFile | null> {
    const found = await this.#workspaces.findFileOfGrant(grantId);
    if (!found) return null;
    const { workspace, entry } = found;
    const { workspaceId, logicalPath } = entry;
    const { bytes } = await this.#workspaces.readManifestFile({ workspaceId, logicalPath });
    return { ...describeFile(workspace.rootPath, entry), data: bytes.toString("base64") };
  }
}

function describeFile(rootPath: string, entry: WorkspaceManifestEntry): ConversationFile {
  const { logicalPath, originalName, mimeType, byteCount, materializedAt } = entry;
  return {
    name: originalName ?? logicalPath,
    path: join(rootPath, logicalPath),
    mimeType,
    sizeBytes: byteCount,
    changedAt: materializedAt,
  };
}

function toMessageAttachment(entry: WorkspaceManifestEntry): MessageAttachment {
  const { grantId, originalName, logicalPath, mimeType, byteCount } = entry;
  return {
    kind: mimeType?.startsWith("image/") ? "image" : "file",
    name: originalName ?? logicalPath,
    grantId,
    mimeType: mimeType ?? undefined,
    sizeBytes: byteCount ?? undefined,
  };
}
