/*
 * Creates, changes, lists and deletes projects whose rows lie in a vault while their agents lie in
 * a separate agent storage. The two can't be written in one step, so order matters: creation
 * writes the rows before the agent and takes them back if the agent fails, and deletion removes
 * the agent before the rows so that it can be repeated. Methods look up the vault first and then
 * hand the SQL to the record helpers; the agent settings need only the id made of vault and
 * project. Many failures come back as an `Outcome`, but deletion lets its errors through to the
 * caller.
 */
import type {
  AgentConfigPatch,
  Outcome,
  ProjectAgentConfig,
  ProjectMemberResponse,
  ProjectMemberType,
  ProjectResponse,
  Refusal,
  ToolAutonomyGrant,
} from "../../../../shared/projects/project-record.ts";
import type {
  ListProjectsRequest,
  ProjectMemberRequest,
  UpdateProjectRequest,
} from "../../../../shared/projects/project-requests.ts";
import { parseRecord } from "../../../../shared/values.ts";
import type { QueryConnection } from "../../database/connection/query-connection.ts";
import { toProjectAgentId } from "../../database/context/project-agent-id.ts";
import type { UserVault } from "../../database/vault/open-user-vault.ts";
import { messageOf } from "../../libs/message-of.ts";
import type { AgentStorage } from "../agent/agents/agent-storage.ts";
import type { StandingApprovals } from "../agent/approvals/standing-approvals.ts";
import { deleteDependents } from "../datastore/deletion/delete-dependents.ts";
import { READS_EVERYTHING, type ReadingScope } from "../reading-scope/reading-scope.ts";
import { deleteFormerFiles } from "./delete-former-files.ts";
import { AgentDeleteFailedError, ProjectDeleteCascadeError } from "./project-errors.ts";
import { NO_DATABASE, type ProjectVaults } from "./project-vaults.ts";
import { createProjectRows, type NewProject } from "./records/create-project-rows.ts";
import { deleteProjectCascadeSync, findProjectDatastore } from "./records/delete-project-rows.ts";
import { nameProjectAgent, readAgentConfig, toAgentColumns } from "./records/project-agent.ts";
import { deleteMember, insertMember, readMembers } from "./records/project-members.ts";
import {
  hasProject,
  listProjectRows,
  readProject,
  readProjectWithMembers,
  selectVisible,
} from "./records/project-rows.ts";
import { type HearOfSearches, ProjectScopes } from "./scope/project-scopes.ts";
import { getProjectContentScopePreview } from "./scope/scope-previews.ts";

/**
 * `hearOfSearches` is handed on to `ProjectScopes` and may be left out. The agent storage and the
 * standing approvals are used by this class itself.
 */
export interface ProjectServiceParts {
  readonly vaults: ProjectVaults;
  readonly agentStorage: AgentStorage;
  readonly standingApprovals: StandingApprovals;
  readonly hearOfSearches?: HearOfSearches;
}

type Member = Omit<ProjectMemberRequest, "vaultId">;

/**
 * These bound the content preview of each listed project: 5 samples if the caller names no number,
 * and no more than 25 whatever is asked for.
 */
const DEFAULT_CONTENT_SAMPLE = 5;
const MAX_CONTENT_SAMPLE = 25;

const NOT_FOUND: Refusal = { success: false, error: "Project not found" };

/** The projects of the active user's vaults, each with an agent and documents of its own. */
export class ProjectService extends ProjectScopes {
  readonly #agentStorage: AgentStorage;
  readonly #standingApprovals: StandingApprovals;

  constructor({ vaults, agentStorage, standingApprovals, hearOfSearches }: ProjectServiceParts) {
    super(vaults, hearOfSearches);
    this.#agentStorage = agentStorage;
    this.#standingApprovals = standingApprovals;
  }

  // Projects

  async createProject(vaultId: string, request: NewProject): Promise<Outcome<{ project: ProjectResponse }>> {
    const vault = await this.vaults.find(vaultId);
    if (!vault) return { success: false, error: "No active user context" };
    return this.vaults.attempt("createProject", "Unknown error creating project", async () => {
      // The rows are written and read back in one write, so the project is sure to be found. That
      // write is over before the agent is made; a failure there has to be undone by a second
      // write, which `#giveAgent` sees to.
      const project = await vault.write((rows) => readProject(rows, createProjectRows(rows, request))!);
      return this.#giveAgent(vault, project);
    });
  }

  /** The project goes after its conversations: as long as it is there, its deletion can be repeated. */
  async deleteProject(
    vaultId: string,
    projectId: number,
    deleteConversations = async () => {},
  ): Promise<Outcome> {
    const vault = await this.vaults.find(vaultId);
    if (!vault) return NO_DATABASE;
    // The order lets a deletion be resumed. If the conversations can't be deleted, the agent and
    // the rows are untouched; if the agent or the rows fail, the former files wait for the next
    // attempt. Errors are not turned into a refusal here but reach the caller.
    const work = async () => {
      await deleteConversations();
      await this.#deleteWithAgent(vault, projectId);
      await deleteFormerFiles(vault);
    };
    const project = readProject(vault.connect(), projectId);
    // A known project is deleted under the write lock of its datastore, and the conversations are
    // part of that work, so nothing is lost if the lock can't be had. Without a project there is
    // no datastore to lock, yet the steps still run to clear what an earlier attempt left.
    await (project ? this.whileNobodyWrites(project.datastoreId, work) : work());
    return { success: true };
  }

  /** What could not be deleted together with a project, for when its vault is opened. Never fails. */
  async deleteFormerFiles(vaultId: string): Promise<void> {
    // A vault that can't be found or opened is treated alike: there is nothing to do now, and the
    // next opening offers another chance.
    const vault = await this.vaults.find(vaultId).catch(() => undefined);
    if (vault) await deleteFormerFiles(vault);
  }

  /** The agent goes first: a project without one can still be deleted, an agent without a project not. */
  async #deleteWithAgent(vault: UserVault, projectId: number): Promise<void> {
    const agentId = toProjectAgentId(vault.id, projectId);
    try {
      await this.#agentStorage.deleteAgent(agentId);
    } catch (error) {
      this.logger.error("[ProjectService] Agent delete failed", { agentId, error });
      // Thrown before any row is touched, so the project is still complete. The separate error
      // type lets the caller tell this case from a failure of the rows, after which the agent is
      // already gone.
      throw new AgentDeleteFailedError(agentId, error);
    }
    this.logger.info("[ProjectService] Project agent row deleted", { agentId });
    try {
      const deleteRows = (rows: QueryConnection) => deleteProjectCascadeSync(rows, projectId);
      const datastore = findProjectDatastore(vault.connect(), projectId);
      // With a datastore, the project's rows are deleted through `deleteDependents`, which also
      // takes care of what was derived from its documents. A project that has no datastore any
      // more needs only its own rows deleted.
      await (datastore ? deleteDependents(vault, { datastore }, { deleteRows }) : vault.write(deleteRows));
    } catch (error) {
      this.logger.error("[ProjectService] Cascade delete failed after agent removal", { projectId, error });
      // At this point the agent no longer exists but the project can still be found. Calling
      // `deleteProject` again is the way forward.
      throw new ProjectDeleteCascadeError(vault.id, projectId, error);
    }
    this.logger.info("[ProjectService] Project cascade deleted", { projectId });
  }

  getProjectById(vaultId: string, projectId: number): Promise<{ project: ProjectResponse | null }> {
    return this.#getProject(vaultId, projectId);
  }

  getProjectByGuid(vaultId: string, guid: string): Promise<{ project: ProjectResponse | null }> {
    return this.#getProject(vaultId, guid);
  }

  async listProjects(
    vaultId: string,
    options: Omit<ListProjectsRequest, "vaultId"> = {},
    reader: ReadingScope = READS_EVERYTHING,
  ): Promise<{ projects: ProjectResponse[] }> {
    const vault = await this.vaults.find(vaultId);
    if (!vault) return { projects: [] };
    const rows = vault.connect();
    // What the reader may not see is dropped before previews are made, so no content of a hidden
    // project is sampled.
    const projects = selectVisible(rows, listProjectRows(rows, options.status ?? "active"), reader);
    if (!options.includeContentScopePreview) return { projects };
    const wanted = options.contentScopeSampleLimit ?? DEFAULT_CONTENT_SAMPLE;
    // Keeps the number between 0 and 25: a wish for 100 gives 25, -3 gives 0, and none at all
    // gives 5.
    const sampleSize = Math.min(Math.max(wanted, 0), MAX_CONTENT_SAMPLE);
    return {
      projects: await Promise.all(
        projects.map((project) => this.#addContentScope(vault, project, sampleSize)),
      ),
    };
  }

  updateProject(
    vaultId: string,
    projectId: number,
    { name, description, metadata }: Omit<UpdateProjectRequest, "vaultId" | "projectId">,
  ): Promise<Outcome<{ project: ProjectResponse; formerName?: string | undefined }>> {
    return this.vaults.work(vaultId, "updateProject", "Update failed", (vault) =>
      vault.write((rows) => {
        // Has to be read before the update, since afterwards only the new name is there. It is
        // returned because `renameProjectAgent` needs the old name to tell a derived agent name
        // from a chosen one.
        const formerName = readProject(rows, projectId)?.name;
        // A field that was left out stays as it is, while null is written and clears the column.
        // The time is renewed even if no field is given, which moves the project to the front of
        // the lists.
        const changes = {
          mtime: Date.now(),
          ...(name !== undefined && { name }),
          ...(description !== undefined && { description }),
          ...(metadata !== undefined && { metadata: metadata && JSON.stringify(metadata) }),
        };
        rows.run(rows.compose.updateTable("project").set(changes).where("_id", "=", projectId));
        const project = readProject(rows, projectId);
        // An update of a missing project changes no row and raises no error; only reading it back
        // reveals that it isn't there.
        return project
          ? { success: true, project, formerName }
          : { success: false, error: "Project not found after update" };
      }),
    );
  }

  /** No edit: the project keeps its place among the others. */
  updateWorkspaceLayout(
    vaultId: string,
    projectId: number,
    workspaceLayout: Readonly<Record<string, unknown>>,
  ): Promise<Outcome> {
    return this.vaults.work(vaultId, "updateWorkspaceLayout", "Update failed", (vault) =>
      vault.write((rows) => {
        const sql = "SELECT metadata FROM project WHERE _id = ?";
        const row = rows.get<{ metadata: string | null }>(sql, projectId);
        if (!row) return NOT_FOUND;
        // The layout is replaced as a whole and the other keys, such as the icon, are kept.
        // Metadata that can't be parsed contributes nothing, so the layout is then stored alone.
        // Reading and writing in one write keeps another change from slipping in between.
        const metadata = JSON.stringify({ ...parseRecord(row.metadata), workspaceLayout });
        rows.run("UPDATE project SET metadata = ? WHERE _id = ?", metadata, projectId);
        return { success: true };
      }),
    );
  }

  archiveProject(vaultId: string, projectId: number): Promise<Outcome> {
    return this.vaults.work(vaultId, "archiveProject", "Archive failed", (vault) =>
      setStatus(vault, projectId, "archived"),
    );
  }

  unarchiveProject(vaultId: string, projectId: number): Promise<Outcome> {
    return this.vaults.work(vaultId, "unarchiveProject", "Unarchive failed", (vault) =>
      setStatus(vault, projectId, "active"),
    );
  }

  /** Fails where the vault can't tell: that proves nothing about the project. */
  async projectExistsForReconciliation(vaultId: string, projectId: number): Promise<boolean> {
    const vault = await this.vaults.find(vaultId);
    if (!vault) throw new Error(`Vault DB unavailable for project reconciliation: ${vaultId}`);
    return hasProject(vault.connect(), projectId);
  }

  /** A vault that was replaced by a copy can have projects whose agents are gone. */
  async restoreMissingAgents(vaultId: string): Promise<void> {
    const vault = await this.vaults.find(vaultId);
    if (!vault) return;
    const known = await this.#agentStorage.listProjectAgentsForVault(vault.id);
    const ids = new Set(known.map(({ id }) => id));
    // Archived projects are included, as they keep their agents. The agents are inserted one after
    // another, and a failure ends the loop; a later call picks up the remaining ones, because
    // those already inserted are skipped.
    for (const project of listProjectRows(vault.connect(), "all")) {
      if (!ids.has(toProjectAgentId(vault.id, project._id))) await this.#insertAgent(vault, project);
    }
  }

  /** Whether the project is there for whoever asks. */
  async isVisible(vaultId: string, projectId: number, reader: ReadingScope): Promise<boolean> {
    // A missing vault, a missing project and one that the reader may not see all give false, so
    // the answer doesn't reveal which it was.
    const vault = await this.vaults.find(vaultId);
    const project = vault && readProject(vault.connect(), projectId);
    return project ? selectVisible(vault.connect(), [project], reader).length > 0 : false;
  }

  // Members

  addMember(vaultId: string, member: Member): Promise<Outcome> {
    return this.vaults.work(vaultId, "addMember", "Add member failed", async (vault) => {
      await vault.write((rows) => insertMember(rows, member));
      return { success: true };
    });
  }

  removeMember(vaultId: string, member: Omit<Member, "metadata">): Promise<Outcome> {
    return this.vaults.work(vaultId, "removeMember", "Remove member failed", async (vault) => {
      // Success means that the member is not there afterwards, not that it was there before: the
      // number of deleted rows is not looked at.
      await vault.write((rows) => deleteMember(rows, member));
      return { success: true };
    });
  }

  async getMembers(
    vaultId: string,
    projectId: number,
    memberType?: ProjectMemberType,
  ): Promise<{ members: ProjectMemberResponse[] }> {
    const vault = await this.vaults.find(vaultId);
    return { members: vault ? readMembers(vault.connect(), projectId, memberType) : [] };
  }

  // The project's agent

  getAgentConfig(vaultId: string, projectId: number): Promise<Outcome<{ config: ProjectAgentConfig }>> {
    // Built from the id as given, without opening the vault. The caller must therefore pass the
    // same vault id that the agent was stored under, or the agent won't be found. The other agent
    // methods below depend on this too.
    const agentId = toProjectAgentId(vaultId, projectId);
    return this.vaults.attempt("getAgentConfig", "getAgentConfig failed", async () => {
      const config = await readAgentConfig(this.#agentStorage, agentId);
      return config ? { success: true, config } : refuseUnknownAgent(agentId);
    });
  }

  updateAgentConfig(vaultId: string, projectId: number, patch: AgentConfigPatch): Promise<Outcome> {
    const agentId = toProjectAgentId(vaultId, projectId);
    const columns = toAgentColumns(patch);
    return this.vaults.attempt("updateAgentConfig", "updateAgentConfig failed", async () => {
      // Nothing to change counts as done. It also means that an empty patch does not show whether
      // the agent exists.
      if (Object.keys(columns).length === 0) return { success: true };
      const updated = await this.#agentStorage.updateAgent(agentId, columns);
      return updated ? { success: true } : refuseUnknownAgent(agentId);
    });
  }

  /** Spares the user the same question from now on. */
  rememberToolAutonomy(
    vaultId: string,
    projectId: number,
    { toolId: actionId, sideEffectClass }: ToolAutonomyGrant,
  ): Promise<Outcome> {
    const actor = { id: toProjectAgentId(vaultId, projectId), type: "agent" };
    return this.vaults.attempt("rememberToolAutonomy", "rememberToolAutonomy failed", async () => {
      // There is no refusal of its own here: if the approval can't be stored, for instance because
      // the agent is missing, the error is caught by `attempt` and its message becomes the
      // refusal.
      await this.#standingApprovals.remember({ actionId, sideEffectClass, actor });
      return { success: true };
    });
  }

  /** Unless somebody has given it a name of its own. A failure only leaves it with the project's former name. */
  async renameProjectAgent(
    vaultId: string,
    projectId: number,
    names: { readonly former: string; readonly present: string },
  ): Promise<void> {
    const agentId = toProjectAgentId(vaultId, projectId);
    const agent = await this.#agentStorage.getAgent(agentId);
    // Only a name that still equals the derived one is replaced. For a project that was called
    // Garden this is "Project Agent · Garden"; an agent called "My lawyer" is left alone, and so
    // is one that doesn't exist.
    if (agent?.name !== nameProjectAgent(names.former)) return;
    await this.#agentStorage.updateAgent(agentId, { name: nameProjectAgent(names.present) });
  }

  /**
   * The key is either the project's number or its guid. A vault that can't be found looks the same
   * to the caller as a project that isn't there.
   */
  async #getProject(vaultId: string, key: number | string): Promise<{ project: ProjectResponse | null }> {
    const vault = await this.vaults.find(vaultId);
    return { project: vault ? readProjectWithMembers(vault.connect(), key) : null };
  }

  /** A project that can't have an agent is taken back. */
  async #giveAgent(
    vault: UserVault,
    project: ProjectResponse,
  ): Promise<Outcome<{ project: ProjectResponse }>> {
    try {
      // An earlier database of the vault can have had a project of the same number, whose agent was allowed more.
      await this.#agentStorage.deleteAgent(toProjectAgentId(vault.id, project._id));
      await this.#insertAgent(vault, project);
      return { success: true, project };
    } catch (error) {
      // An error with an empty message gets a fallback text, so that the refusal is never blank.
      // Both steps above end up here, the removal of an old agent as well as the insertion.
      const reason = messageOf(error) || "Unknown agent-insert error";
      return { success: false, error: await this.#takeBack(vault, project._id, reason) };
    }
  }

  /**
   * Used for new projects and for those whose agent is missing. It doesn't check for an existing
   * agent; both callers make sure beforehand that there is none.
   */
  async #insertAgent(vault: UserVault, { _id: projectId, name }: ProjectResponse): Promise<void> {
    const agentId = toProjectAgentId(vault.id, projectId);
    const agent = { id: agentId, name: nameProjectAgent(name), vaultId: vault.id, projectId };
    await this.#agentStorage.insertProjectAgent({ ...agent, ownerId: vault.user.actorId });
    this.logger.info("[ProjectService] Project agent row persisted", { agentId });
  }

  /**
   * Returns the text for the refusal instead of throwing, so that the first failure isn't hidden
   * by a second. If both fail, the text has both, such as "disk full; compensating delete also
   * failed: locked", and the project's rows may still be there.
   */
  async #takeBack(vault: UserVault, projectId: number, reason: string): Promise<string> {
    try {
      await vault.write((rows) => deleteProjectCascadeSync(rows, projectId));
      const message = "[ProjectService] Agent insert failed; project row compensated";
      this.logger.error(message, { projectId, error: reason });
      return reason;
    } catch (error) {
      const message = "[ProjectService] DOUBLE FAULT: agent insert AND compensating delete failed";
      this.logger.error(message, { projectId, agentError: reason, error });
      return `${reason}; compensating delete also failed: ${messageOf(error) || "Unknown compensating-delete error"}`;
    }
  }

  /**
   * A failure costs only this project's preview. Since the previews are awaited together, an error
   * let through here would make the whole list fail.
   */
  async #addContentScope(
    vault: UserVault,
    project: ProjectResponse,
    sampleSize: number,
  ): Promise<ProjectResponse> {
    try {
      const contentScope = await getProjectContentScopePreview(vault.connect(), project._id, sampleSize);
      return { ...project, contentScope };
    } catch (error) {
      const details = { projectId: project._id, error: messageOf(error) };
      this.logger.warn("[ProjectService] content-scope preview failed", details);
      return project;
    }
  }
}

function setStatus(vault: UserVault, projectId: number, status: ProjectResponse["status"]): Promise<Outcome> {
  return vault.write((rows) => {
    const sql = "UPDATE project SET status = ?, mtime = ? WHERE _id = ?";
    // The number of changed rows tells whether the project exists. Setting the status it already
    // has still counts as a change, so archiving twice succeeds. The time is renewed too, which
    // moves the project up in its list.
    return rows.run(sql, status, Date.now(), projectId).changes > 0 ? { success: true } : NOT_FOUND;
  });
}

function refuseUnknownAgent(agentId: string): Refusal {
  return { success: false, error: `Agent row not found for '${agentId}'` };
}
