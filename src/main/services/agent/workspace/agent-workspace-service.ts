import { randomUUID } from "node:crypto";
import { mkdir, readFile } from "node:fs/promises";
import { join } from "node:path";
import { PROJECT_WORKSPACE_THREAD_ID } from "../../../database/schemas/agent-workspace/project-workspace-thread-id.ts";
import { hasErrorCode } from "../../../libs/has-error-code.ts";
import {
  AGENT_WORKSPACE_SCHEMA_VERSION,
  type AgentWorkspace,
  type AgentWorkspaceMode,
  computeManifestHash,
  type WorkspaceManifestEntry,
} from "./agent-workspace.ts";
import { AgentWorkspaceError } from "./agent-workspace-error.ts";
import type { AgentWorkspaceStore, WorkspacePlace, WorkspaceScope } from "./agent-workspace-store.ts";
import { checkWorkspaceRoot } from "./check-workspace-root.ts";
import { nameMaterializedFile } from "./name-materialized-file.ts";
import { refuseBeyondLimit } from "./refuse-beyond-limit.ts";
import { validateLogicalPath } from "./validate-logical-path.ts";
import {
  type FileEdit,
  type FileMove,
  type FileToDelete,
  type NewFile,
  WorkspaceFileChanges,
} from "./workspace-file-changes.ts";
import {
  assertMaterializedFileInsideWorkspace,
  isThere,
  listFoldersById,
  removeWorkspaceFile,
  removeWorkspaceRoot,
  toPathSegment,
} from "./workspace-paths.ts";

export interface AgentWorkspaceServiceOptions {
  readonly store: AgentWorkspaceStore;
  /** The folder below which all workspaces lie. */
  readonly storageRoot: string;
  readonly deniedRoots?: readonly string[];
  readonly runtimeHomePath?: string;
  readonly idFactory?: () => string;
}

interface Timed {
  readonly now?: number;
}

interface InWorkspace extends Timed {
  readonly workspaceId: string;
}

interface ProjectWorkspaceRequest extends Timed {
  readonly vaultId: string;
  readonly projectId: string;
  readonly scopeLockHash: string;
  readonly mode?: AgentWorkspaceMode;
  readonly workspaceId?: string;
  readonly checkpointAvailable?: boolean;
}

interface ThreadWorkspaceRequest extends Omit<ProjectWorkspaceRequest, "projectId"> {
  readonly threadId: string;
  readonly projectId?: string | null;
  readonly expiresAt?: number | null;
}

interface AttachmentToMaterialize extends InWorkspace {
  readonly attachmentId: string;
  readonly grantId: string;
  readonly sourceKind: string;
  readonly custodyTier: string;
  readonly bytes: Uint8Array;
  readonly entryId?: string;
  readonly mimeType?: string | null;
  readonly originalName?: string | null;
  readonly resourceUri?: string | null;
  readonly byteCount?: number | null;
}

interface FileRead extends InWorkspace {
  readonly logicalPath: string;
  /** Zero stands for no limit. */
  readonly maxBytes?: number;
}

interface NewRoot {
  readonly workspace: AgentWorkspace;
  readonly checkpointAvailable: boolean;
  /** Finds the workspace of somebody who made one for the same scope at the same time. */
  readonly resolveLostRace?: () => Promise<AgentWorkspace | null>;
}

/** Among the folders of conversations. */
const PROJECTS_FOLDER = "projects";

/** Also the names of files tell something. */
const USER_ONLY = 0o700;

/** The only way in which files for agents, and those that agents write, get onto the disk. */
export class AgentWorkspaceService {
  readonly #store: AgentWorkspaceStore;
  readonly #storageRoot: string;
  readonly #deniedRoots: readonly string[];
  readonly #runtimeHomePath: string | undefined;
  readonly #idFactory: () => string;
  readonly #changes: WorkspaceFileChanges;

  constructor(options: AgentWorkspaceServiceOptions) {
    const { store, storageRoot, deniedRoots = [], runtimeHomePath, idFactory = randomUUID } = options;
    this.#store = store;
    this.#storageRoot = storageRoot;
    this.#deniedRoots = deniedRoots;
    this.#runtimeHomePath = runtimeHomePath;
    this.#idFactory = idFactory;
    this.#changes = new WorkspaceFileChanges({
      store,
      idFactory,
      requireActiveWorkspace: (workspaceId) => this.#requireActiveWorkspace(workspaceId),
      refreshWorkspaceManifestHash: (workspaceId, now) =>
        this.#refreshWorkspaceManifestHash(workspaceId, now),
    });
  }

  /** The folder for what is attached to a conversation. */
  async ensureWorkspace(request: ThreadWorkspaceRequest): Promise<AgentWorkspace> {
    const { vaultId, threadId, projectId = null, scopeLockHash, expiresAt = null } = request;
    const { mode = "read_only", checkpointAvailable = false } = request;
    const now = request.now ?? Date.now();
    const scope = { vaultId, threadId, projectId, scopeLockHash };
    const known = await this.#findActive(scope, now);
    if (known) return known;
    const workspaceId = request.workspaceId ?? this.#idFactory();
    const folders = [vaultId, threadId, projectId ?? "no-project", workspaceId].map(toPathSegment);
    const rootPath = join(this.#storageRoot, ...folders);
    const workspace = describeWorkspace({ ...scope, workspaceId, rootPath, mode, expiresAt }, now);
    return this.#createWorkspaceRootGuarded({ workspace, checkpointAvailable });
  }

  /** The folder in which a project's agent writes, whatever the conversation. */
  async ensureProjectWorkspace(request: ProjectWorkspaceRequest): Promise<AgentWorkspace> {
    const { vaultId, projectId, scopeLockHash } = request;
    const { mode = "write_enabled", checkpointAvailable = true } = request;
    const now = request.now ?? Date.now();
    const scope = { vaultId, threadId: PROJECT_WORKSPACE_THREAD_ID, projectId, scopeLockHash };
    const known = await this.#findActive(scope, now);
    if (known) return known;
    const workspaceId = request.workspaceId ?? this.#idFactory();
    const [vault, ...folders] = [vaultId, projectId, workspaceId].map(toPathSegment);
    const rootPath = join(this.#storageRoot, vault!, PROJECTS_FOLDER, ...folders);
    return this.#createWorkspaceRootGuarded({
      workspace: describeWorkspace({ ...scope, workspaceId, rootPath, mode, expiresAt: null }, now),
      checkpointAvailable,
      resolveLostRace: () => this.#store.findActiveByScope(scope),
    });
  }

  /** Adds a file that the agent may read, also to a workspace in which it may not write. */
  async materializeAttachment(attachment: AttachmentToMaterialize): Promise<WorkspaceManifestEntry> {
    const { workspaceId, attachmentId, grantId, sourceKind, custodyTier, bytes } = attachment;
    const { mimeType = null, originalName = null, resourceUri = null } = attachment;
    const now = attachment.now ?? Date.now();
    const entryId = attachment.entryId ?? this.#idFactory();
    const entry = {
      entryId,
      workspaceId,
      attachmentId,
      grantId,
      sourceKind,
      custodyTier,
      resourceUri,
      mimeType,
      originalName,
      logicalPath: nameMaterializedFile({ entryId, mimeType, originalName, resourceUri }),
      byteCount: attachment.byteCount ?? bytes.byteLength,
      materializedAt: now,
      revokedAt: null,
    };
    return this.#changes.inTurn(workspaceId, async () => {
      const { rootPath } = await this.#requireActiveWorkspace(workspaceId);
      const failure = "Failed to materialize attachment into workspace";
      return this.#changes.addFile({ rootPath, entry, bytes, failure });
    });
  }

  async readManifestFile({ workspaceId, logicalPath, maxBytes = 0, now = Date.now() }: FileRead) {
    const workspace = await this.#requireActiveWorkspace(workspaceId);
    const entry = await this.#changes.requireEntry(workspaceId, validateLogicalPath(logicalPath));
    refuseBeyondLimit(entry.byteCount ?? 0, maxBytes);
    const path = join(workspace.rootPath, logicalPath);
    const bytes = await readFile(await assertMaterializedFileInsideWorkspace(workspace.rootPath, path));
    refuseBeyondLimit(bytes.byteLength, maxBytes);
    await this.#store.updateWorkspace({ workspaceId, lastUsedAt: now });
    return { workspace, entry, bytes };
  }

  /** Takes away all files that a grant had allowed. */
  revokeGrant({
    workspaceId,
    grantId,
    now = Date.now(),
  }: InWorkspace & { readonly grantId: string }): Promise<WorkspaceManifestEntry[]> {
    return this.#changes.inTurn(workspaceId, async () => {
      const { rootPath } = await this.#requireActiveWorkspace(workspaceId);
      const revoked: WorkspaceManifestEntry[] = [];
      for (const entry of await this.#store.listManifestEntriesByGrant(workspaceId, grantId)) {
        await removeWorkspaceFile(rootPath, entry.logicalPath);
        const gone = { ...entry, revokedAt: now };
        await this.#store.updateManifestEntry(gone);
        revoked.push(gone);
      }
      await this.#refreshWorkspaceManifestHash(workspaceId, now);
      return revoked;
    });
  }

  /** Deletes the folder with all that is in it. */
  cleanupWorkspace({ workspaceId, now = Date.now() }: InWorkspace): Promise<AgentWorkspace> {
    return this.#changes.inTurn(workspaceId, async () => {
      const workspace = await this.#requireWorkspace(workspaceId);
      await removeWorkspaceRoot(this.#storageRoot, workspace.rootPath);
      await this.#store.deleteManifestEntries(workspaceId);
      const changes = { status: "cleaned_up", lastUsedAt: now } as const;
      await this.#store.updateWorkspace({ workspaceId, ...changes });
      return { ...workspace, ...changes };
    });
  }

  /** Deletes all that was attached to a conversation. Earlier versions took some folders for gone, and no record tells of them. */
  async deleteThreadFiles(threadId: string): Promise<void> {
    if (threadId === PROJECTS_FOLDER) return;
    for (const { workspaceId } of await this.#store.listActiveThreadWorkspaces(threadId)) {
      await this.cleanupWorkspace({ workspaceId });
    }
    for (const { path } of await listFoldersById(this.#storageRoot)) {
      await removeWorkspaceRoot(this.#storageRoot, join(path, toPathSegment(threadId)));
    }
  }

  /** Earlier versions kept the names of the files that they deleted. */
  forgetDeletedFiles(): Promise<void> {
    return this.#store.forgetDeletedFiles();
  }

  writeWorkspaceFile(file: NewFile): Promise<WorkspaceManifestEntry> {
    return this.#changes.write(file);
  }

  editWorkspaceFile(edit: FileEdit): Promise<WorkspaceManifestEntry> {
    return this.#changes.edit(edit);
  }

  moveWorkspaceFile(move: FileMove): Promise<WorkspaceManifestEntry> {
    return this.#changes.move(move);
  }

  deleteWorkspaceFile(file: FileToDelete): Promise<WorkspaceManifestEntry> {
    return this.#changes.delete(file);
  }

  /** Also the files that are gone. */
  async listManifest(workspaceId: string): Promise<WorkspaceManifestEntry[]> {
    await this.#requireActiveWorkspace(workspaceId);
    return this.#store.listManifestEntries(workspaceId);
  }

  getWorkspace(workspaceId: string): Promise<AgentWorkspace | null> {
    return this.#store.getWorkspace(workspaceId);
  }

  /** The folder that was first made for a conversation. */
  async findFirstWorkspace(place: WorkspacePlace): Promise<AgentWorkspace | null> {
    const [first = null] = await this.#store.listActiveByPlace(place);
    return first;
  }

  /** The files that the agent of a conversation can read, in the order in which they were attached. */
  async listAttached(place: WorkspacePlace): Promise<WorkspaceManifestEntry[]> {
    return this.#listPresentFiles(await this.#store.listActiveByPlace(place));
  }

  /** All files of a conversation, in the same order. */
  async listFilesOfThread(threadId: string): Promise<WorkspaceManifestEntry[]> {
    return this.#listPresentFiles(await this.#store.listActiveThreadWorkspaces(threadId));
  }

  /** The folder for one scope, where there is any. */
  findWorkspace(scope: WorkspaceScope): Promise<AgentWorkspace | null> {
    return this.#store.findActiveByScope(scope);
  }

  /** What the agent of a project writes lies in one for each scope that it has had. */
  listProjectWorkspaces(project: Pick<WorkspaceScope, "vaultId" | "projectId">): Promise<AgentWorkspace[]> {
    return this.#store.listActiveProjectWorkspaces(project);
  }

  /** A file that was attached, in whichever conversation it is still there. */
  async findFileOfGrant(grantId: string) {
    const entry = await this.#store.findManifestEntryOfGrant(grantId);
    const workspace = entry && (await this.#store.getWorkspace(entry.workspaceId));
    if (!workspace || !(await isThere(join(workspace.rootPath, entry.logicalPath)))) return null;
    return { workspace, entry };
  }

  /** Deletes all that a project's agent has written. */
  async cleanupProject(project: Pick<WorkspaceScope, "vaultId" | "projectId">): Promise<void> {
    const workspaces = await this.#store.listActiveProjectWorkspaces(project);
    for (const { workspaceId } of workspaces) await this.cleanupWorkspace({ workspaceId });
  }

  /** Deletes all that the agents of a vault's projects have written. */
  async cleanupVault(vaultId: string): Promise<void> {
    const workspaces = await this.#store.listProjectWorkspacesOfVault(vaultId);
    for (const { workspaceId } of workspaces) await this.cleanupWorkspace({ workspaceId });
  }

  /** The folders of projects from which something is not in the vault yet. */
  listUnfoldedWorkspaces(): Promise<AgentWorkspace[]> {
    return this.#store.listUnfoldedWorkspaces();
  }

  async noteFolded(workspaceId: string, foldedManifestHash: string): Promise<void> {
    await this.#store.updateWorkspace({ workspaceId, foldedManifestHash });
  }

  /** Hides what was written for a project that is lost from the one that has its id now. The files stay on the disk. */
  async abandonProject(project: Pick<WorkspaceScope, "vaultId" | "projectId">): Promise<void> {
    for (const { workspaceId } of await this.#store.listActiveProjectWorkspaces(project)) {
      await this.#store.updateWorkspace({ workspaceId, status: "cleaned_up" });
    }
  }

  /** A conversation has one folder for each scope that it has had. */
  async #listPresentFiles(workspaces: readonly AgentWorkspace[]): Promise<WorkspaceManifestEntry[]> {
    const manifests = await Promise.all(
      workspaces.map(({ workspaceId }) => this.#store.listManifestEntries(workspaceId)),
    );
    return manifests
      .flat()
      .filter(({ revokedAt }) => revokedAt === null)
      .sort(byAttaching);
  }

  async #findActive(scope: WorkspaceScope, now: number): Promise<AgentWorkspace | null> {
    const workspace = await this.#store.findActiveByScope(scope);
    if (!workspace) return null;
    const { workspaceId, rootPath } = workspace;
    if (!(await isThere(rootPath))) {
      // Somebody deleted the folder: without a new one, no file could ever be written again.
      await this.#store.updateWorkspace({ workspaceId, status: "cleaned_up" });
      return null;
    }
    await this.#store.updateWorkspace({ workspaceId, lastUsedAt: now });
    return { ...workspace, lastUsedAt: now };
  }

  async #createWorkspaceRootGuarded(root: NewRoot): Promise<AgentWorkspace> {
    const { workspace, checkpointAvailable, resolveLostRace } = root;
    const isOwn = (await mkdir(workspace.rootPath, { recursive: true, mode: USER_ONLY })) !== undefined;
    try {
      await this.#assertWorkspaceRootAllowed(workspace, checkpointAvailable);
      await this.#store.saveWorkspace(workspace);
      return workspace;
    } catch (error) {
      const winner = hasErrorCode(error, "SQLITE_CONSTRAINT_UNIQUE") && (await resolveLostRace?.());
      if (isOwn) await removeWorkspaceRoot(this.#storageRoot, workspace.rootPath);
      if (winner) return winner;
      throw error;
    }
  }

  async #assertWorkspaceRootAllowed(
    { rootPath, mode }: AgentWorkspace,
    checkpointAvailable: boolean,
  ): Promise<void> {
    const { ok, reason = "workspace_denied_root" } = await checkWorkspaceRoot({
      candidatePath: rootPath,
      deniedRoots: this.#deniedRoots,
      runtimeHomePath: this.#runtimeHomePath,
      writeModeEnabled: mode === "write_enabled",
      checkpointAvailable,
    });
    if (!ok) throw new AgentWorkspaceError(reason);
  }

  async #requireWorkspace(workspaceId: string): Promise<AgentWorkspace> {
    const workspace = await this.#store.getWorkspace(workspaceId);
    if (!workspace) throw new AgentWorkspaceError("workspace_missing", "Agent workspace not found");
    return workspace;
  }

  async #requireActiveWorkspace(workspaceId: string): Promise<AgentWorkspace> {
    const workspace = await this.#requireWorkspace(workspaceId);
    if (workspace.status === "active") return workspace;
    throw new AgentWorkspaceError("workspace_inactive", "Agent workspace is not active");
  }

  async #refreshWorkspaceManifestHash(workspaceId: string, now: number): Promise<void> {
    const manifestHash = computeManifestHash(await this.#store.listManifestEntries(workspaceId));
    await this.#store.updateWorkspace({ workspaceId, lastUsedAt: now, manifestHash });
  }
}

/** What goes with the same question has the same time, and is numbered. */
function byAttaching(one: WorkspaceManifestEntry, other: WorkspaceManifestEntry): number {
  return (
    one.materializedAt - other.materializedAt ||
    one.attachmentId.localeCompare(other.attachmentId, "en", { numeric: true })
  );
}

function describeWorkspace(
  workspace: WorkspaceScope & Pick<AgentWorkspace, "workspaceId" | "rootPath" | "mode" | "expiresAt">,
  now: number,
): AgentWorkspace {
  return {
    ...workspace,
    status: "active",
    createdAt: now,
    lastUsedAt: now,
    manifestHash: computeManifestHash([]),
    foldedManifestHash: computeManifestHash([]),
    schemaVersion: AGENT_WORKSPACE_SCHEMA_VERSION,
  };
}
