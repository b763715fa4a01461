/*
 * Carries out requests about projects by handing them to the project service and, once a change
 * has succeeded, telling the rest of the program. A refused change comes back as the service's
 * outcome and is not announced; a scope rule that needs the user's consent is thrown as an error
 * instead. After changes that concern the agent, its registered copy is dropped before the event
 * goes out, so that listeners do not meet the old one. The class keeps no state beyond the parts
 * it is given. The agent service is looked up at each use, and steps that need it are skipped
 * while there is none.
 */
import { ProjectEntity, ProjectEventType } from "../../../../shared/channels/projects.ts";
import {
  DEFAULT_PROJECT_ICON,
  type Outcome,
  type ProjectResponse,
} from "../../../../shared/projects/project-record.ts";
import type {
  AddScopeRuleRequest,
  ChangeScopeRequest,
  CreateProjectRequest,
  DeleteProjectRequest,
  DetectScopeWideningRequest,
  ListProjectsRequest,
  ListScopeRulesRequest,
  OfProject,
  OfScopeRule,
  ProjectMemberRequest,
  UpdateAgentConfigRequest,
  UpdateProjectRequest,
  UpdateScopeRuleRequest,
} from "../../../../shared/projects/project-requests.ts";
import type {
  DetectScopeWideningResponse,
  ScopeRuleResponse,
} from "../../../../shared/projects/scope-rule.ts";
import type { NamedLogger } from "../../core/logging/named-logger.ts";
import { toProjectAgentId } from "../../database/context/project-agent-id.ts";
import { toVaultId } from "../../database/vault-names.ts";
import { messageOf } from "../../libs/message-of.ts";
import type { AgentService } from "../agent/agent-service.ts";
import type { WiderScope } from "../agent/memory/scope/follow-project.ts";
import type { DatastoreSchedules } from "../datastore/deletion/datastore-schedules.ts";
import type { ReadingScope } from "../reading-scope/reading-scope.ts";
import type { AnnounceChange } from "./create-change-announcer.ts";
import { ScopeWideningRequiresConfirmationError } from "./project-errors.ts";
import type { ProjectService } from "./project-service.ts";

/**
 * What the handlers work with. Agents and schedules come through functions, because the first may
 * not exist yet and the second depend on the project at hand.
 */
export interface ProjectHandlerParts {
  readonly service: ProjectService;
  readonly logger: NamedLogger;
  /** The time is added to what is published. */
  readonly publish: (eventType: string, payload: Readonly<Record<string, unknown>>) => void;
  /**
   * Takes the project, the operation and one or more entities that the operation touched.
   */
  readonly announceChange: AnnounceChange;
  /** Undefined while there is no assistant. */
  readonly findAgents: () => AgentService | undefined;
  /** Of what is written in the project. */
  readonly findSchedules: (
    project: ProjectResponse,
    vaultId: string,
  ) => Promise<ProjectSchedules | undefined>;
}

/**
 * A deletion needs just these two: `findRunning` gives the text of a refusal while something still
 * runs, and `remove` clears up once the project is gone.
 */
type ProjectSchedules = Pick<DatastoreSchedules, "findRunning" | "remove">;

/** Does what is asked of projects, and tells whoever follows them. */
export class ProjectHandlers {
  readonly #parts: ProjectHandlerParts;

  constructor(parts: ProjectHandlerParts) {
    this.#parts = parts;
  }

  /**
   * The agent's id is derived from the vault and the new project's `_id`, so it can be known only
   * after the project has been stored. It is added to the service's answer for the caller.
   */
  async handleCreateProject({
    vaultId,
    ...request
  }: CreateProjectRequest): Promise<Outcome<{ project: ProjectResponse; agentId: string }>> {
    const { service, logger, publish, announceChange } = this.#parts;
    logger.info("[ProjectSubsystem] Create project request", { name: request.name, vaultId });
    const created = await service.createProject(vaultId, request);
    if (!created.success) return created;
    const { _id, guid, name } = created.project;
    const agentId = toProjectAgentId(vaultId, _id);
    // An empty icon also falls back to the default, which `??` would not do. The fallback goes
    // into the event only; the service has received the icon as it was sent.
    const icon = request.icon || DEFAULT_PROJECT_ICON;
    publish(ProjectEventType.CREATED, { project: { _id, guid, name }, agentId, vaultId, icon });
    announceChange({ vaultId, projectId: _id }, "insert", ProjectEntity.PROJECTS);
    return { ...created, agentId };
  }

  /**
   * Nothing is narrowed here: the reader goes on to the service as it came.
   */
  handleListProjects({ vaultId, ...options }: ListProjectsRequest, reader?: ReadingScope) {
    return this.#parts.service.listProjects(vaultId, options, reader);
  }

  /**
   * Stores the changes first, then brings the agent's name into line, and tells others last. A
   * failed renaming is logged and does not undo the update.
   */
  async handleUpdateProject({ vaultId, projectId, ...updates }: UpdateProjectRequest) {
    const { service, publish, announceChange } = this.#parts;
    const updated = await service.updateProject(vaultId, projectId, updates);
    if (!updated.success) return updated;
    // The former name serves only the comparison below and is kept out of the answer.
    const { formerName: former, ...answer } = updated;
    const present = answer.project.name;
    // From "Alpha" to "Beta" the agent is renamed. With "Alpha" on both sides, or without a former
    // name, it is left alone.
    if (former !== undefined && former !== present) {
      await this.#renameAgent({ vaultId, projectId }, { former, present });
    }
    // Carries the changes as they were requested, not the stored project.
    publish(ProjectEventType.UPDATED, { projectId, updates, agentId: toProjectAgentId(vaultId, projectId) });
    announceChange({ vaultId, projectId }, "update", ProjectEntity.PROJECTS);
    return answer;
  }

  async handleArchiveProject({ vaultId, projectId }: OfProject): Promise<Outcome> {
    const archived = await this.#parts.service.archiveProject(vaultId, projectId);
    // Awaited, so the agent has been dropped from the registry before the caller gets the answer.
    if (archived.success) await this.#announceStatus(ProjectEventType.ARCHIVED, { vaultId, projectId });
    return archived;
  }

  async handleUnarchiveProject({ vaultId, projectId }: OfProject): Promise<Outcome> {
    const unarchived = await this.#parts.service.unarchiveProject(vaultId, projectId);
    if (unarchived.success) await this.#announceStatus(ProjectEventType.UNARCHIVED, { vaultId, projectId });
    return unarchived;
  }

  /** A project that got another name since the user was asked stays. */
  async handleDeleteProject({
    vaultId,
    projectId,
    confirmationName,
  }: DeleteProjectRequest): Promise<Outcome> {
    const { service, logger, publish, announceChange, findAgents, findSchedules } = this.#parts;
    // Read first because the checks need the present name, and the schedules are looked up from
    // the whole record.
    const { project } = await service.getProjectById(vaultId, projectId);
    if (!project) return { success: false, error: "Project not found" };
    // Kept for the log and the event at the end, when the project can no longer be read.
    const { guid, name } = project;
    // The comparison is exact: "notes" does not confirm "Notes".
    if (name !== confirmationName) {
      const details = { projectId, expected: name, provided: confirmationName };
      logger.warn("[ProjectSubsystem] Delete rejected — confirmationName does not match", details);
      return { success: false, error: `Confirmation name does not match. Expected "${name}".` };
    }
    const agentId = toProjectAgentId(vaultId, projectId);
    // Looked up while the project still exists. Undefined means that there is nothing to check
    // here and nothing to remove later.
    const schedules = await findSchedules(project, vaultId);
    const running = schedules?.findRunning();
    // Refuses before any answer is stopped or anything is deleted, so the project stays as it was.
    if (running) return { success: false, error: running };
    try {
      // They may be writing to its documents, for which the deletion waits.
      await findAgents()?.stopAnswersOfAgent?.(agentId);
      // The agent's threads are deleted through a callback, which leaves it to the service when in
      // its own deletion this happens. The agents are looked up again at that moment.
      const deleted = await service.deleteProject(vaultId, projectId, async () =>
        findAgents()?.deleteThreadsOfAgent?.(agentId),
      );
      if (!deleted.success) return deleted;
    } catch (error) {
      // A thrown error becomes an ordinary refusal, so the caller gets its message but not its
      // class or code. Answers that were stopped above are not resumed.
      return { success: false, error: messageOf(error) };
    }
    // The project is gone by now, so a failure here is logged and the deletion still counts as
    // done. Without schedules the whole chain is skipped, the `catch` included.
    await schedules?.remove().catch((error: unknown) => {
      logger.warn("[ProjectSubsystem] Schedules of a deleted project end at the next start", { guid, error });
    });
    // Comes after the deletion, so that a project whose deletion failed keeps its registered
    // agent.
    await this.forgetAgent(agentId);
    publish(ProjectEventType.DELETED, { project: { _id: projectId, guid, name } });
    announceChange({ vaultId, projectId }, "delete", ProjectEntity.PROJECTS);
    return { success: true };
  }

  // Members

  async handleAddMember({ vaultId, ...member }: ProjectMemberRequest): Promise<Outcome> {
    const added = await this.#parts.service.addMember(vaultId, member);
    if (added.success) this.#announceMember(ProjectEventType.MEMBER_ADDED, "insert", { vaultId, ...member });
    return added;
  }

  async handleRemoveMember({ vaultId, ...member }: ProjectMemberRequest): Promise<Outcome> {
    const removed = await this.#parts.service.removeMember(vaultId, member);
    if (removed.success)
      this.#announceMember(ProjectEventType.MEMBER_REMOVED, "delete", { vaultId, ...member });
    return removed;
  }

  // Scope

  /** Fails where the rule lets conversations read more, unless the request says that the user has agreed. */
  async handleAddScopeRule({
    vaultId,
    confirmationToken,
    ...rule
  }: AddScopeRuleRequest): Promise<Outcome<{ rule: ScopeRuleResponse }>> {
    const { service, logger } = this.#parts;
    const { projectId, ruleType, action } = rule;
    // An empty token counts as none.
    const hasConfirmationToken = Boolean(confirmationToken);
    // What it covers can be the words of a search.
    const details = { projectId, ruleType, action, hasConfirmationToken };
    logger.info("[ProjectSubsystem] Add scope rule request", details);
    // Has to come before the rule is stored: it throws where consent is needed, and then nothing
    // has changed.
    if (!hasConfirmationToken) await this.#requireNoWidening({ vaultId, ...rule });
    const added = await service.addScopeRule(vaultId, rule);
    if (!added.success) return added;
    // Follows the storing, since what became wider is known from the service's answer. Without a
    // token there is nothing to do, as the check above has found no widening.
    if (hasConfirmationToken) await this.#widenConversations({ vaultId, projectId }, added.wider);
    this.#announceAddedRule(vaultId, added.rule);
    // Built anew so that `wider` stays inside and only the rule is returned.
    return { success: true, rule: added.rule };
  }

  /** Fails as a single rule does. */
  async handleChangeScope(request: ChangeScopeRequest): Promise<Outcome> {
    const { vaultId, projectId, added, removedRuleIds, confirmationToken } = request;
    if (!confirmationToken) {
      // Each added rule is checked by itself, with the rules to be removed left out of account.
      // The first one that widens ends the check: if the second of three does, the third is not
      // looked at, the error names the threads of the second only, and the scope is unchanged.
      for (const rule of added) {
        await this.#requireNoWidening({ vaultId, projectId, ...rule, withoutRuleIds: removedRuleIds });
      }
    }
    // Additions and removals go in one call, so that the service can apply them together.
    // Splitting it could leave half of a change behind.
    const changed = await this.#parts.service.changeScope(vaultId, projectId, { added, removedRuleIds });
    if (!changed.success) return changed;
    if (confirmationToken) await this.#widenConversations({ vaultId, projectId }, changed.wider);
    // Goes by what the service reports as removed, not by the ids in the request.
    for (const { _id: ruleId } of changed.removed) {
      this.#announceRule(ProjectEventType.SCOPE_RULE_REMOVED, "delete", { vaultId, projectId, ruleId });
    }
    for (const rule of changed.added) this.#announceAddedRule(vaultId, rule);
    return { success: true };
  }

  /** The user has agreed to it for all that `detectScopeWidening` names; for the others it changes nothing. */
  async #widenConversations({ vaultId, projectId }: OfProject, wider: WiderScope): Promise<void> {
    await this.#parts.findAgents()?.widenProjectThreads?.(toVaultId(vaultId), projectId, wider);
  }

  /**
   * Throws rather than returning an outcome, which stops the calling handler before it stores
   * anything. The error carries both lists of threads, so that the user can be shown what is at
   * stake.
   */
  async #requireNoWidening(request: DetectScopeWideningRequest): Promise<void> {
    const { wouldWiden, affectedThreadIds, unlockedThreadIds } = await this.detectScopeWidening(request);
    if (!wouldWiden) return;
    throw new ScopeWideningRequiresConfirmationError(request.projectId, affectedThreadIds, unlockedThreadIds);
  }

  /**
   * Serves both as a request of its own and as the check before rules are added. It only looks and
   * changes nothing.
   */
  async detectScopeWidening({
    vaultId,
    projectId,
    ...rule
  }: DetectScopeWideningRequest): Promise<DetectScopeWideningResponse> {
    const { service, findAgents } = this.#parts;
    const agentId = toProjectAgentId(vaultId, projectId);
    // Exclusions let nobody read more.
    const threads =
      rule.action === "include"
        ? ((await findAgents()?.listThreadsByAgentForVault?.(toVaultId(vaultId), agentId, "active")) ?? [])
        : [];
    // Asked even when there are no threads, as with an exclusion, because the service forms the
    // answer in that case too.
    const impact = await service.detectScopeWideningImpact(vaultId, projectId, rule, threads);
    // Covers the active threads that have a title, whether or not the rule affects them. Threads
    // "a" titled "Budget" and "b" without a title give `{ a: "Budget" }`.
    const titles = threads.flatMap(({ id, title }) => (title ? [[id, title]] : []));
    // The key is left out altogether when no thread has a title, so readers have to expect it
    // missing.
    return titles.length > 0 ? { ...impact, threadTitles: Object.fromEntries(titles) } : impact;
  }

  async handleRemoveScopeRule({ vaultId, projectId, ruleId }: OfScopeRule): Promise<Outcome> {
    const removed = await this.#parts.service.removeScopeRule(vaultId, projectId, ruleId);
    if (removed.success) {
      this.#announceRule(ProjectEventType.SCOPE_RULE_REMOVED, "delete", { vaultId, projectId, ruleId });
    }
    return removed;
  }

  async handleUpdateScopeRule(request: UpdateScopeRuleRequest): Promise<Outcome> {
    // What remains in `changes` after the three ids are taken out is passed on as the change
    // itself.
    const { vaultId, projectId, ruleId, ...changes } = request;
    const updated = await this.#parts.service.updateScopeRule(vaultId, projectId, ruleId, changes);
    if (updated.success) {
      this.#announceRule(ProjectEventType.SCOPE_RULE_UPDATED, "update", { vaultId, projectId, ruleId });
    }
    return updated;
  }

  /** Tells nothing beyond the datastores that the caller's run may read, where these are given. */
  handleListScopeRules(request: ListScopeRulesRequest, reader?: ReadingScope) {
    const { vaultId, projectId, ruleType, action, sampleLimit } = request;
    // Without a reader, `isForAi` is undefined, and so are the datastore ids passed below.
    const filter = { ruleType, action, isForAi: reader?.isForAi };
    return this.#parts.service.listScopeRulesWithPreview(
      vaultId,
      projectId,
      filter,
      sampleLimit,
      reader?.datastoreIds,
    );
  }

  // The project's agent

  async handleUpdateAgentConfig({ vaultId, projectId, patch }: UpdateAgentConfigRequest): Promise<Outcome> {
    const updated = await this.#parts.service.updateAgentConfig(vaultId, projectId, patch);
    if (!updated.success) return updated;
    const agentId = toProjectAgentId(vaultId, projectId);
    // The registered agent still has the former settings. It is dropped before the event, so that
    // whoever reacts to it does not meet them.
    await this.forgetAgent(agentId);
    // The patch is not part of the event: `updates` is empty, and whoever needs the new settings
    // has to read them.
    this.#parts.publish(ProjectEventType.UPDATED, { projectId, updates: {}, agentId });
    return updated;
  }

  /** Has the agent run as it is stored from now on. */
  async forgetAgent(agentId: string): Promise<void> {
    const { findAgents, logger } = this.#parts;
    // The callers come here after their change has been stored, so a failure is logged and
    // swallowed; thrown on, it would make a finished change look failed.
    try {
      await findAgents()?.removeProjectAgentById?.(agentId);
    } catch (err) {
      // Also reached after a renaming, an archiving or a change of settings, where the agent goes
      // on existing.
      const message = "[ProjectSubsystem] Could not deregister deleted agent from registry";
      logger.debug(message, { agentId, err });
    }
  }

  /**
   * Does not throw when the renaming fails, since the project already has its new name and the
   * update has to be answered as a success.
   */
  async #renameAgent(
    { vaultId, projectId }: OfProject,
    names: { readonly former: string; readonly present: string },
  ): Promise<void> {
    try {
      await this.#parts.service.renameProjectAgent(vaultId, projectId, names);
    } catch (error) {
      const details = { projectId, error: messageOf(error) };
      this.#parts.logger.warn("[ProjectSubsystem] Failed to rename project agent", details);
    }
    // Stands outside the `try`, so the registered agent is dropped even if the renaming failed.
    await this.forgetAgent(toProjectAgentId(vaultId, projectId));
  }

  /**
   * Shared by archiving and unarchiving, which differ here in the event alone; for the cached data
   * both are an update of the project.
   */
  async #announceStatus(eventType: string, { vaultId, projectId }: OfProject): Promise<void> {
    const agentId = toProjectAgentId(vaultId, projectId);
    // Has to be done before publishing, so that listeners do not find the agent as it was under
    // the former status.
    await this.forgetAgent(agentId);
    this.#parts.publish(eventType, { projectId, vaultId, agentId });
    this.#parts.announceChange({ vaultId, projectId }, "update", ProjectEntity.PROJECTS);
  }

  /**
   * The vault is left out of the event and goes only to `announceChange`, which needs it to
   * identify the project.
   */
  #announceMember(
    eventType: string,
    operation: Parameters<AnnounceChange>[1],
    { vaultId, projectId, memberType, memberId }: ProjectMemberRequest,
  ): void {
    this.#parts.publish(eventType, { projectId, memberType, memberId });
    this.#parts.announceChange({ vaultId, projectId }, operation, ProjectEntity.MEMBERS);
  }

  /**
   * Tells more than `#announceRule` does, because the stored rule is at hand here: its type,
   * action and target go into the event too.
   */
  #announceAddedRule(
    vaultId: string,
    { _id: ruleId, projectId, ruleType, action, targetId }: ScopeRuleResponse,
  ): void {
    const { publish, announceChange } = this.#parts;
    publish(ProjectEventType.SCOPE_RULE_ADDED, { projectId, ruleId, ruleType, action, targetId });
    // The project is named beside its rules, so that data shown for it is read again as well.
    announceChange({ vaultId, projectId }, "insert", ProjectEntity.SCOPE_RULES, ProjectEntity.PROJECTS);
  }

  /**
   * For removed and updated rules, where the callers pass only ids. Listeners that need the rule's
   * content have to look it up, or have kept it if the rule is gone.
   */
  #announceRule(
    eventType: string,
    operation: Parameters<AnnounceChange>[1],
    { vaultId, projectId, ruleId }: OfScopeRule,
  ): void {
    const { SCOPE_RULES, PROJECTS } = ProjectEntity;
    this.#parts.publish(eventType, { projectId, ruleId });
    this.#parts.announceChange({ vaultId, projectId }, operation, SCOPE_RULES, PROJECTS);
  }
}
