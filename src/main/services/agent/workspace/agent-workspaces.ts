import type { CentralEventBus } from "../../../core/event-bus/central-event-bus.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { parseProjectAgentId } from "../../../database/context/project-agent-id.ts";
import type { DatabaseInfrastructure } from "../../../database/database-infrastructure.ts";
import { listSetAsideDatabases } from "../../../database/set-aside-database.ts";
import { openUserVault } from "../../../database/vault/open-user-vault.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { pathExists } from "../../../libs/path-exists.ts";
import type { ActionDefinition } from "../../action-registry/action-definition.ts";
import { listCopiedThreads } from "../memory/copies/list-copied-threads.ts";
import type { ResolveProjectWorkspace } from "./actions/authorize-workspace-access.ts";
import { createWorkspaceHistoryAction } from "./actions/workspace-history-action.ts";
import type { WorkspaceManifestEntry } from "./agent-workspace.ts";
import type { AgentWorkspaceService } from "./agent-workspace-service.ts";
import type { WorkspacePlace } from "./agent-workspace-store.ts";
import { createWorkspaceFold } from "./fold/create-workspace-fold.ts";
import { submitReconcile } from "./fold/submit-reconcile.ts";
import { locateAgentWorkspaces } from "./locate-agent-workspaces.ts";
import { toProjectWorkspaceScope } from "./project-workspace-scope.ts";

export interface AgentWorkspacesParts {
  readonly dbInfra: Pick<DatabaseInfrastructure, "connectionManager" | "migrationManager">;
  readonly eventBus: Pick<CentralEventBus, "publish">;
}

const MEMORY_DATABASE = "memory.db";

const logger = OTelLoggerFactory.getLogger("kestrune.agent.workspace");

/** The files of agents, for the whole application. Their records are opened when somebody first needs them. */
export class AgentWorkspaces {
  readonly actions: readonly ActionDefinition[];
  readonly #parts: AgentWorkspacesParts;
  readonly #fold: ReturnType<typeof createWorkspaceFold>;
  #service: Promise<AgentWorkspaceService> | undefined;

  constructor(parts: AgentWorkspacesParts) {
    this.#parts = parts;
    this.#fold = createWorkspaceFold({
      workspaceService: {
        writeWorkspaceFile: async (file) => (await this.open()).writeWorkspaceFile(file),
        editWorkspaceFile: async (edit) => (await this.open()).editWorkspaceFile(edit),
        moveWorkspaceFile: async (move) => (await this.open()).moveWorkspaceFile(move),
        deleteWorkspaceFile: async (file) => (await this.open()).deleteWorkspaceFile(file),
        readManifestFile: async (file) => (await this.open()).readManifestFile(file),
        getWorkspace: async (workspaceId) => (await this.open()).getWorkspace(workspaceId),
        noteFolded: async (...folded) => (await this.open()).noteFolded(...folded),
      },
      resolveProjectWorkspace: this.#resolveProjectWorkspace,
      getVaultDb: openUserVault,
      submitReconcile,
    });
    const { actions, coordinator } = this.#fold;
    const settle = coordinator.settle.bind(coordinator);
    this.actions = [createWorkspaceHistoryAction(settle), ...actions];
  }

  /** The one service of the application: it has changes of the same workspace wait for each other. */
  open(): Promise<AgentWorkspaceService> {
    this.#service ??= this.#openService().catch((error) => {
      this.#service = undefined;
      throw error;
    });
    return this.#service;
  }

  /** The files of a conversation. Who never had any has no database opened to look for them. */
  async listAttached(place: WorkspacePlace): Promise<WorkspaceManifestEntry[]> {
    return (await hasFiles()) ? (await this.open()).listAttached(place) : [];
  }

  /**
   * Deletes the files of conversations that were deleted or forgotten, unless a copy can bring them back. Never fails: what
   * stays goes the next time.
   */
  deleteForgotten(memory: QueryConnection): Promise<void> {
    return orWarn("Files of former conversations could not be looked for", async () => {
      const service = await this.open();
      await service.forgetDeletedFiles();
      const isFormer = this.#recognizeFormer(memory);
      const workspaces = (await service.listThreadWorkspaces()).filter(isFormer);
      const folders = (await service.listThreadFolders()).filter(isFormer);
      if (workspaces.length === 0 && folders.length === 0) return;
      const copied = await listCopiedThreads(memory);
      const deleteUnlessCopied = async (threadId: string, deletion: () => Promise<unknown>) => {
        if (copied.has(threadId) || !isFormer({ threadId })) return;
        await orWarn("Files of a former conversation could not be deleted", async () => {
          await deletion();
        });
      };
      for (const { workspaceId, threadId } of workspaces) {
        await deleteUnlessCopied(threadId, () => service.cleanupWorkspace({ workspaceId }));
      }
      for (const { path, threadId } of folders) {
        await deleteUnlessCopied(threadId, () => service.deleteThreadFolder(path));
      }
    });
  }

  /** Of a database of conversations that was set aside, nobody knows which there were: only those go that were deleted since. */
  #recognizeFormer(memory: QueryConnection): (place: { readonly threadId: string }) => boolean {
    const path = this.#parts.dbInfra.connectionManager.getDatabasePath(MEMORY_DATABASE);
    const areAllKnown = listSetAsideDatabases(path).length === 0;
    return ({ threadId }) =>
      !isRemembered(memory, threadId) && (areAllKnown || wasForgotten(memory, threadId));
  }

  /** The last end of the application may have come in between. */
  deleteLeftovers(openMemory: () => Promise<QueryConnection>): Promise<void> {
    return orWarn("Files of former conversations could not be looked for", async () => {
      if (await hasFiles()) await this.deleteForgotten(await openMemory());
    });
  }

  /** Carries into the vaults what the last end of the application kept back. Never fails. */
  foldLeftovers(): Promise<void> {
    return orWarn("Files of projects could not be looked for", async () => {
      if (!(await hasFiles())) return;
      for (const { vaultId, projectId, workspaceId } of await (await this.open()).listUnfoldedWorkspaces()) {
        if (projectId) this.#fold.coordinator.signal(vaultId, projectId, workspaceId);
      }
    });
  }

  /** A vault that lost its projects gives their ids to new ones. Never fails. */
  hideFilesOfFormerProject(agentId: string): Promise<void> {
    return orWarn("Files of a former project could not be looked for", async () => {
      const project = parseProjectAgentId(agentId);
      if (!project || !(await hasFiles())) return;
      const { vaultId, projectId } = project;
      await (await this.open()).abandonProject({ vaultId, projectId: String(projectId) });
    });
  }

  /** Deletes what the agent of a project has written. Other agents have no such files. */
  async deleteFilesOfAgent(agentId: string): Promise<void> {
    const project = parseProjectAgentId(agentId);
    if (!project) return;
    const { vaultId, projectId } = project;
    await (await this.open()).cleanupProject({ vaultId, projectId: String(projectId) });
  }

  /** Deletes what the agents of a vault's projects have written. */
  async deleteFilesOfVault(vaultId: string): Promise<void> {
    if (await hasFiles()) await (await this.open()).cleanupVault(vaultId);
  }

  dispose(): void {
    this.#fold.coordinator.dispose();
  }

  async #openService(): Promise<AgentWorkspaceService> {
    const { openAgentWorkspaces } = await import("./open-agent-workspaces.ts");
    return openAgentWorkspaces(this.#parts.dbInfra, this.#parts.eventBus);
  }

  readonly #resolveProjectWorkspace: ResolveProjectWorkspace = async (project, { ctx }) => {
    const { hasProjectDatastore } = await import("./fold/workspace-region-target.ts");
    const vault = await openUserVault(project.vaultId);
    if (!hasProjectDatastore(vault.connect(), project.projectId)) return null;
    const scope = toProjectWorkspaceScope(project, ctx.capabilities.data.datastoreScope);
    return (await this.open()).ensureProjectWorkspace(scope);
  };
}

async function hasFiles(): Promise<boolean> {
  return pathExists(locateAgentWorkspaces());
}

/** A conversation that was forgotten stays, put away and empty. */
function isRemembered(memory: QueryConnection, threadId: string): boolean {
  const sql = `
    SELECT 1 FROM agent_threads AS thread WHERE id = ?
      AND (status <> 'archived' OR EXISTS (SELECT 1 FROM agent_messages WHERE thread_id = thread.id))`;
  return memory.get(sql, threadId) !== undefined;
}

function wasForgotten(memory: QueryConnection, threadId: string): boolean {
  return memory.get("SELECT 1 FROM forgotten_threads WHERE thread_id = ?", threadId) !== undefined;
}

async function orWarn(warning: string, work: () => Promise<void>): Promise<void> {
  try {
    await work();
  } catch (error) {
    logger.warn(warning, { error: messageOf(error) });
  }
}
