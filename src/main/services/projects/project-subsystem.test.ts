/*
 * Exercises projects through the channels that the window uses and through the events of other
 * parts of the program. `ask` sends a request as the window would, `announce` raises an event, and
 * `events`, `threads` and `forgottenAgents` record the effects. The cases cover what the service
 * alone doesn't do: announcing changes, confirming deletions and wider scopes, ending scheduled
 * exports, and matching agents to projects when a vault is selected. Work set off by an event goes
 * on after `announce` returns, so its results are polled; a request's results can be checked as
 * soon as it is answered.
 */
import { expect, it, vi } from "vitest";
import { DatastoreEventType } from "../../../../shared/channels/datastore.ts";
import { ImportRunEventType } from "../../../../shared/channels/import.ts";
import {
  ProjectEventType,
  ProjectIpcChannel,
  SCOPE_WIDENING_REQUIRES_CONFIRMATION,
} from "../../../../shared/channels/projects.ts";
import { VaultEventType } from "../../../../shared/channels/vault.ts";
import type { ProjectResponse } from "../../../../shared/projects/project-record.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { getDatastoreWriteLock } from "../datastore/write-lock/get-datastore-write-lock.ts";
import { bindServices } from "../testing/bind-services.ts";
import { FakeScheduler } from "../vault/testing/start-vaults.ts";
import { reconcileProjectAgents } from "./reconcile-project-agents.ts";
import { PATIENCE, startProjects, toThread, VAULT } from "./testing/start-projects.ts";

/**
 * Spells out the form of an agent's id instead of calling the program's own helper, so a change of
 * that form would show up here.
 */
const idOf = (projectId: number) => `project:${VAULT}:${projectId}`;

it("Whoever follows projects hears what the window does to them", async () => {
  const { agentStorage, ask, events, forgottenAgents } = await startProjects();
  // Empties the record as it reads it, so each call gives only what has happened since the one
  // before. An event is reduced to its type, its operation or else its agent's id, and its
  // entities.
  const heard = () =>
    events.splice(0).map(([type, data]) => [type, data.operation ?? data.agentId, data.entities]);
  const stale = (operation: string, ...entities: string[]) => [
    "datagrid:cache:invalidate",
    operation,
    entities,
  ];
  // Discards whatever the setup may have announced.
  heard();
  const { project, agentId } = (await ask(ProjectIpcChannel.CREATE, { name: "Garden" })) as {
    project: ProjectResponse;
    agentId: string;
  };
  const { _id: projectId } = project;
  expect(agentId).toBe(idOf(projectId));
  expect(events).toMatchObject([
    [ProjectEventType.CREATED, { project: { _id: projectId, name: "Garden" }, icon: "lucide:folder-kanban" }],
    ["datagrid:cache:invalidate", { database: VAULT, ids: [String(projectId)], entities: ["projects"] }],
  ]);
  heard();

  await ask(ProjectIpcChannel.UPDATE, { projectId, name: "Park" });
  expect(await agentStorage.getAgent(agentId)).toMatchObject({ name: "Project Agent · Park" });
  await ask(ProjectIpcChannel.UPDATE_WORKSPACE_LAYOUT, { projectId, layout: {} });
  await ask(ProjectIpcChannel.ARCHIVE, { projectId });
  await ask(ProjectIpcChannel.UNARCHIVE, { projectId });
  await ask(ProjectIpcChannel.UPDATE_AGENT_CONFIG, { projectId, patch: { model: "grok-4" } });
  const member = { projectId, memberType: "search", memberId: "1" };
  await ask(ProjectIpcChannel.ADD_MEMBER, member);
  await ask(ProjectIpcChannel.REMOVE_MEMBER, member);
  // Changing the layout leaves no trace here, as it is no edit. The new agent settings are
  // announced as an update but make no cached list stale, unlike the changes to the project itself
  // and to its members.
  expect(heard()).toEqual([
    [ProjectEventType.UPDATED, agentId, undefined],
    stale("update", "projects"),
    [ProjectEventType.ARCHIVED, agentId, undefined],
    stale("update", "projects"),
    [ProjectEventType.UNARCHIVED, agentId, undefined],
    stale("update", "projects"),
    [ProjectEventType.UPDATED, agentId, undefined],
    [ProjectEventType.MEMBER_ADDED, undefined, undefined],
    stale("insert", "project-members"),
    [ProjectEventType.MEMBER_REMOVED, undefined, undefined],
    stale("delete", "project-members"),
  ]);
  expect(forgottenAgents).toEqual(Array(4).fill(agentId));
  expect(await ask(ProjectIpcChannel.GET, { guid: project.guid })).toMatchObject({
    project: { name: "Park" },
  });
  // A refused request must stay silent, or followers would reload for a change that never took
  // place.
  expect(await ask(ProjectIpcChannel.ARCHIVE, { projectId: 99 })).toMatchObject({ success: false });
  expect(heard()).toEqual([]);
});

it("A project is deleted only by the name that it has now", async () => {
  const { addProject, agents, agentStorage, ask, events, threads } = await startProjects();
  const projectId = await addProject("Garden");
  threads.push(toThread("new"));
  events.splice(0);
  // The name has to match exactly: a different case or a trailing space is enough for a refusal.
  for (const confirmationName of ["garden", "Garden "]) {
    expect(await ask(ProjectIpcChannel.DELETE, { projectId, confirmationName })).toEqual({
      success: false,
      error: 'Confirmation name does not match. Expected "Garden".',
    });
  }
  // Neither wrong name announced anything or cost the project its conversation.
  expect([events, threads.length]).toEqual([[], 1]);
  const request = { projectId, confirmationName: "Garden" };
  // The conversations are deleted first. When that fails, the project is still there, so the very
  // same request can be sent again and succeeds.
  vi.spyOn(agents, "deleteThreadsOfAgent").mockRejectedValueOnce(new Error("disk full"));
  expect(await ask(ProjectIpcChannel.DELETE, request)).toEqual({ success: false, error: "disk full" });
  expect(await ask(ProjectIpcChannel.DELETE, request)).toEqual({ success: true });
  expect([await agentStorage.getAgent(idOf(projectId)), threads]).toEqual([null, []]);
  // The event carries the project with its name, although its row is gone by now. It therefore has
  // to be read before the deletion starts.
  expect(events[0]).toMatchObject([
    ProjectEventType.DELETED,
    { project: { _id: projectId, name: "Garden" } },
  ]);
  // A third request is refused, since without a project there is no name to compare with. The
  // service's own `deleteProject` would report success.
  expect(await ask(ProjectIpcChannel.DELETE, request)).toEqual({
    success: false,
    error: "Project not found",
  });
});

it("A project that can't be deleted, since something writes to its documents, keeps its conversations", async () => {
  const { addProject, ask, threads } = await startProjects();
  const request = { projectId: await addProject("Garden"), confirmationName: "Garden" };
  threads.push(toThread("new"));
  // The lock is asked for before any deletion begins. Its refusal must leave the conversation in
  // place, and the second attempt, which gets the lock, removes it.
  vi.spyOn(getDatastoreWriteLock(), "run").mockRejectedValueOnce(new Error("still writing"));
  expect(await ask(ProjectIpcChannel.DELETE, request)).toEqual({ success: false, error: "still writing" });
  expect(threads).toHaveLength(1);
  expect(await ask(ProjectIpcChannel.DELETE, request)).toEqual({ success: true });
  expect(threads).toEqual([]);
});

it("A project's assistant keeps the name that somebody gave it", async () => {
  const { addProject, agentStorage, ask } = await startProjects();
  const projectId = await addProject("Separation");
  const own = { name: "My lawyer" };
  // The chosen name differs from "Project Agent · Separation", which is how the renaming of the
  // project recognises that it must not touch it.
  await agentStorage.updateAgent(idOf(projectId), own);
  await ask(ProjectIpcChannel.UPDATE, { projectId, name: "Divorce" });
  expect(await agentStorage.getAgent(idOf(projectId))).toMatchObject(own);
});

it("The regular exports of a project end with it, but it waits for one that runs", async () => {
  const { addProject, ask, vault } = await startProjects();
  const projectId = await addProject("Garden");
  // The project's internal datastore is the only one so far, so its guid can be taken from the
  // first row. Scheduled exports refer to a datastore by this guid.
  const [{ guid }] = vault.all<{ guid: string }>("SELECT guid FROM datastore") as [{ guid: string }];
  const scheduler = new FakeScheduler();
  for (const [id, datastoreId] of [
    ["backup", guid],
    ["other", "letters"],
  ] as const) {
    // Two tasks of the same vault and kind that differ only in their datastore. Just the first may
    // be removed with the project.
    const actionInput = { vaultId: VAULT, exportConfig: { datastoreId } };
    scheduler.tasks.set(id, { id, enabled: true, taskKind: "export", actionInput });
  }
  // Puts the fake in the place where the deletion looks for the scheduler.
  bindServices({ SchedulerSubsystem: scheduler });
  // A running export still reads the documents, so the deletion is refused and names the task.
  // Once it no longer runs, the same request succeeds and takes the task along.
  scheduler.executing.add("backup");
  const request = { projectId, confirmationName: "Garden" };
  const error = "Scheduled export backup is currently running";
  expect(await ask(ProjectIpcChannel.DELETE, request)).toEqual({ success: false, error });
  scheduler.executing.clear();
  expect(await ask(ProjectIpcChannel.DELETE, request)).toEqual({ success: true });
  expect([...scheduler.tasks.keys()]).toEqual(["other"]);
});

it("The window hears which conversations a rule would let read more, and asks the user first", async () => {
  const { addDatastore, addProject, ask, threads, vault } = await startProjects();
  const projectId = await addProject();
  const rule = { projectId, ruleType: "datastore", targetId: String(addDatastore("Letters")) };
  // The first conversation has no project of its own set and the second is tied to this one. They
  // come back separately, as unlocked and as affected.
  threads.push(toThread("new"), toThread("live", { projectId }));
  const include = { ...rule, action: "include" };
  const impact = { affectedThreadIds: ["live"], unlockedThreadIds: ["new"] };
  expect(await ask(ProjectIpcChannel.DETECT_SCOPE_WIDENING, include)).toEqual({
    wouldWiden: true,
    ...impact,
    threadTitles: { new: "About new", live: "About live" },
  });
  // The request is rejected instead of answered with a refusal, and the error's code and details
  // let the window ask the user. The count of 2 is made up of "live", which is locked, and "new",
  // which is pending.
  await expect(ask(ProjectIpcChannel.ADD_SCOPE_RULE, include)).rejects.toMatchObject({
    code: SCOPE_WIDENING_REQUIRES_CONFIRMATION,
    message: expect.stringContaining("2 active thread(s) on project 1 (1 locked, 1 pending)"),
    details: { projectId, ...impact },
  });
  expect(vault.all("SELECT * FROM project_scope_rule")).toEqual([]);

  // The same rule with a confirmation goes through. Taking it away again and excluding the
  // datastore need none, even though both conversations are still there: neither lets them read
  // more.
  const agreed = { ...include, confirmationToken: "yes" };
  const added = (await ask(ProjectIpcChannel.ADD_SCOPE_RULE, agreed)) as { rule: { _id: number } };
  await ask(ProjectIpcChannel.REMOVE_SCOPE_RULE, { projectId, ruleId: added.rule._id });
  expect(await ask(ProjectIpcChannel.ADD_SCOPE_RULE, { ...rule, action: "exclude" })).toMatchObject({
    success: true,
  });
});

it("A scope changes as a whole or not at all", async () => {
  const { addDatastore, addProject, ask, events, vault } = await startProjects();
  const projectId = await addProject();
  const letters = { ruleType: "datastore", targetId: String(addDatastore("Letters")) };
  const diary = { ruleType: "datastore", targetId: String(addDatastore("Diary")), action: "include" };
  const listRules = () => vault.all("SELECT _id, action, target_id FROM project_scope_rule ORDER BY _id");
  const include = { added: [{ ...letters, action: "include" }], removedRuleIds: [] };
  expect(await ask(ProjectIpcChannel.CHANGE_SCOPE, { projectId, ...include })).toEqual({ success: true });
  const before = listRules();
  events.splice(0);

  const removedRuleIds = [before[0]!._id];
  // The same rule twice in one change can't be stored. It stands beside a valid removal to show
  // that the removal is undone as well, and that nothing is announced.
  const refused = { projectId, added: [diary, diary], removedRuleIds };
  expect(await ask(ProjectIpcChannel.CHANGE_SCOPE, refused)).toMatchObject({ success: false });
  expect([listRules(), events]).toEqual([before, []]);

  // Letters turns from included to excluded in a single change: the old rule's id is among the
  // removed and the new rule among the added. The added rules are stored in the order given.
  const added = [diary, { ...letters, action: "exclude" }];
  await ask(ProjectIpcChannel.CHANGE_SCOPE, { projectId, added, removedRuleIds });
  expect(listRules()).toMatchObject([
    { target_id: diary.targetId, action: "include" },
    { target_id: letters.targetId, action: "exclude" },
  ]);
});

it("Agents go and come back with their projects when the vault is selected", async () => {
  const { addProject, agentStorage, announce, ask, vault } = await startProjects();
  const gone = await addProject("Gone");
  const archived = await addProject("Archived");
  const restored = await addProject("Restored");
  // Sets up the cases to tell apart: Restored has a project but no agent, Gone an agent but no
  // project, and Archived both. The plain SQL below goes past the service, which would have
  // deleted the agent too.
  await agentStorage.deleteAgent(idOf(restored));
  await ask(ProjectIpcChannel.ARCHIVE, { projectId: archived });
  vault.run("DELETE FROM project WHERE _id = ?", gone);
  const foreign = { id: "project:vault-2b:1", name: "Foreign", vaultId: "vault-2b", projectId: 1 };
  await agentStorage.insertProjectAgent(foreign);
  // A vault that can't be opened proves nothing.
  for (const id of ["vault-2b", VAULT]) announce(VaultEventType.VAULT_SELECTED, { vault: { id } });
  await vi.waitFor(async () => expect(await agentStorage.getAgent(idOf(gone))).toBeNull());
  const name = "Project Agent · Restored";
  await vi.waitFor(async () => expect(await agentStorage.getAgent(idOf(restored))).toMatchObject({ name }));
  // Looked at only after the two changes above have been seen; earlier, the agents might be there
  // merely because the comparison had not begun.
  expect(await agentStorage.getAgent(idOf(archived))).not.toBeNull();
  expect(await agentStorage.getAgent(foreign.id)).not.toBeNull();

  // The agent is lost a second time and must come back again, so the pass already made for this
  // vault doesn't rule out another after its database was replaced.
  await agentStorage.deleteAgent(idOf(restored));
  announce(VaultEventType.REHYDRATION_COMPLETED, { vaultId: VAULT });
  announce(VaultEventType.VAULT_SELECTED, { vault: { id: VAULT } });
  await vi.waitFor(async () => expect(await agentStorage.getAgent(idOf(restored))).toMatchObject({ name }));
});

it("Agents stay while the vault has no project: its database may be a new one", async () => {
  const { addProject, agentStorage, service, vault } = await startProjects();
  const away = await addProject("Garden");
  // Leaves the agent behind in a vault without any project. In the case before, an agent lost its
  // project while others remained, and it was deleted; here an empty table is not taken as proof.
  vault.run("DELETE FROM project");
  const logger = OTelLoggerFactory.getLogger("test");
  await reconcileProjectAgents(VAULT, { agentStorage, service, logger });
  expect(await agentStorage.getAgent(idOf(away))).not.toBeNull();
});

it("Saved searches find what comes later, and the window hears of it", async () => {
  const { addDatastore, addProject, announce, ask, events, service, vault } = await startProjects();
  const projectId = await addProject();
  // The inner double quotes are part of the search text, not of the string's notation.
  const rule = { projectId, ruleType: "saved_search", action: "include", targetId: '"harbour"' };
  // Waits until the latest event says that scope rules were updated, then empties the record.
  // Without the emptying, the next wait would be satisfied at once by the old event and the scope
  // would be read too early.
  const hearOfSearches = () =>
    vi.waitFor(() => {
      expect(events.at(-1)).toMatchObject([
        "datagrid:cache:invalidate",
        { operation: "update", entities: ["scope-rules"] },
      ]);
      events.splice(0);
    }, PATIENCE);
  await ask(ProjectIpcChannel.ADD_SCOPE_RULE, rule);
  // Uses up the event of the rule's own first search, which finds nothing because no datastore has
  // been added yet.
  await hearOfSearches();

  // Raises an event, waits for the searches to finish and gives the uids of the blocks that the
  // project's scope then has, or false if the scope can't be resolved.
  const findAfter = async (type: string, data: object) => {
    announce(type, data);
    await hearOfSearches();
    const resolved = await service.resolveProjectScope(VAULT, projectId);
    return resolved.success && resolved.scope.blockSourceUids;
  };
  const letters = addDatastore("Letters", ["The harbour is closed"]);
  // The text matches, but the assistant may not read its datastore, so the import adds no hit.
  // Changing the access alone must set off a new search, as nothing is imported a second time.
  vault.run("UPDATE datastore SET ai_access = 'denied' WHERE _id = ?", letters);
  expect(await findAfter(ImportRunEventType.IMPORT_COMPLETED, { vaultId: VAULT })).toEqual([]);
  vault.run("UPDATE datastore SET ai_access = 'allowed' WHERE _id = ?", letters);
  const found = ["The harbour is closed"];
  expect(await findAfter(DatastoreEventType.AI_ACCESS_UPDATED, { vaultId: VAULT })).toEqual(found);
  // Throws away the stored hits. Selecting the vault has to search again and bring them back, so
  // the table can be rebuilt from the rules at any time.
  vault.run("DELETE FROM project_scope_search_blocks");
  expect(await findAfter(VaultEventType.VAULT_SELECTED, { vault: { id: VAULT } })).toEqual(found);
});
