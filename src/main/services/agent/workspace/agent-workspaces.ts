/*
 * Gives the whole application one way to the files of agents, and joins their records, the actions
 * that agents call and the fold that carries a project's files into its vault. The records open
 * with the first call of open, and the fold is given wrappers that call it themselves, so
 * constructing the object opens none. Several methods look first whether the folder exists and do
 * nothing without it. foldLeftovers and hideFilesOfFormerProject log a failure, while the other
 * asynchronous methods pass it on to their caller.
 */
import type { CentralEventBus } from "../../../core/event-bus/central-event-bus.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { parseProjectAgentId } from "../../../database/context/project-agent-id.ts";
import type { DatabaseInfrastructure } from "../../../database/database-infrastructure.ts";
import { openUserVault } from "../../../database/vault/open-user-vault.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { pathExists } from "../../../libs/path-exists.ts";
import type { ActionDefinition } from "../../action-registry/action-definition.ts";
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

const logger = OTelLoggerFactory.getLogger("kestrune.agent.workspace");

/** The files of agents, for the whole application. Their records are opened when somebody first needs them. */
export class AgentWorkspaces {
  readonly actions: readonly ActionDefinition[];
  readonly #parts: AgentWorkspacesParts;
  readonly #fold: ReturnType<typeof createWorkspaceFold>;
  #service: Promise<AgentWorkspaceService> | undefined;

  constructor(parts: AgentWorkspacesParts) {
    this.#parts = parts;
    // The service does not exist yet at this point, so each wrapper asks open for it when it is
    // used. Handing over the service itself would open the records at once.
    // #resolveProjectWorkspace is a field and thus set before this body runs, and as an arrow
    // function it keeps its this when passed bare.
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
    // The history action calls settle as a plain function, which would lose its coordinator
    // without the binding.
    const settle = coordinator.settle.bind(coordinator);
    this.actions = [createWorkspaceHistoryAction(settle), ...actions];
  }

  /** The one service of the application: it has changes of the same workspace wait for each other. */
  open(): Promise<AgentWorkspaceService> {
    // Keeps the promise and not the service, so callers that arrive during the opening share it.
    // If it fails, all who wait get the error, and the cleared field lets the next call try again.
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

  /** Deletes what was attached to a conversation. */
  async deleteFilesOfThread(threadId: string): Promise<void> {
    if (await hasFiles()) await (await this.open()).deleteThreadFiles(threadId);
  }

  /** Carries into the vaults what the last end of the application kept back. Never fails. */
  foldLeftovers(): Promise<void> {
    return orWarn("Files of projects could not be looked for", async () => {
      if (!(await hasFiles())) return;
      for (const { vaultId, projectId, workspaceId } of await (await this.open()).listUnfoldedWorkspaces()) {
        // A workspace without a project is passed over. Nothing here waits for the signalled
        // folds, so the returned promise can settle before the files are in their vaults.
        if (projectId) this.#fold.coordinator.signal(vaultId, projectId, workspaceId);
      }
    });
  }

  /** A vault that lost its projects gives their ids to new ones. Never fails. */
  hideFilesOfFormerProject(agentId: string): Promise<void> {
    return orWarn("Files of a former project could not be looked for", async () => {
      const project = parseProjectAgentId(agentId);
      // An id that is not that of a project's agent ends here, as does the case without files,
      // before any record is opened.
      if (!project || !(await hasFiles())) return;
      const { vaultId, projectId } = project;
      // The id becomes text because the records keep it so. The files stay on the disk, but the
      // next ensureProjectWorkspace for this id makes another workspace.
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

  /**
   * Ends the fold's coordinator. A service that was opened is left as it is.
   */
  dispose(): void {
    this.#fold.coordinator.dispose();
  }

  async #openService(): Promise<AgentWorkspaceService> {
    // Loaded with the first opening, so this class does not bring the module in when the
    // application starts.
    const { openAgentWorkspaces } = await import("./open-agent-workspaces.ts");
    return openAgentWorkspaces(this.#parts.dbInfra, this.#parts.eventBus);
  }

  /**
   * The vault is asked first, so a project without a datastore gets null and no folder is made for
   * it. The scope joins the project with what the caller may read of datastores, so the workspace
   * depends on both.
   */
  readonly #resolveProjectWorkspace: ResolveProjectWorkspace = async (project, { ctx }) => {
    const { hasProjectDatastore } = await import("./fold/workspace-region-target.ts");
    const vault = await openUserVault(project.vaultId);
    if (!hasProjectDatastore(vault.connect(), project.projectId)) return null;
    const scope = toProjectWorkspaceScope(project, ctx.capabilities.data.datastoreScope);
    return (await this.open()).ensureProjectWorkspace(scope);
  };
}

/**
 * Asks the disk anew each time, as the folder can appear while the application runs. An empty
 * folder counts as files too.
 */
async function hasFiles(): Promise<boolean> {
  return pathExists(locateAgentWorkspaces());
}

/**
 * Resolves after a failure as well and logs just the message. The work has to await what it
 * starts, or its failure would escape the catch.
 */
async function orWarn(warning: string, work: () => Promise<void>): Promise<void> {
  try {
    await work();
  } catch (error) {
    logger.warn(warning, { error: messageOf(error) });
  }
}
