/*
 * Runs the project service against a vault and an agent storage that `startProjects` sets up, and
 * judges it mostly by reading tables back with SQL rather than by what the service returns. Each
 * case calls `startProjects` itself and builds its own projects, so none relies on rows left by
 * another. Failures are brought about at chosen steps, by one-time rejections of agent storage
 * methods or by an SQL trigger, to show what is left behind and whether the same call then
 * succeeds. Search results are filled in after the call that asks for them, so they are polled
 * with `PATIENCE`.
 */
import { expect, it, vi } from "vitest";
import { addRow } from "../../database/vault/testing/temp-vault.ts";
import { DEFAULT_AGENT_ID } from "../agent/agents/agent-configuration.ts";
import { DEFAULT_SYSTEM_AGENT } from "../agent/agents/default-system-agent.ts";
import { loadBlocksForHydration } from "../augmentation/texts/hydration/load-blocks-for-hydration.ts";
import { isSourceClosed } from "../augmentation/texts/is-source-closed.ts";
import { writeAugmentationBlocks } from "../augmentation/texts/write-augmentation-blocks.ts";
import { findOwedDatastore } from "../embeddings/operation/read-datastore-coverage.ts";
import { AgentDeleteFailedError, ProjectDeleteCascadeError } from "./project-errors.ts";
import { PATIENCE, startProjects, VAULT } from "./testing/start-projects.ts";

it("A new project has a datastore with two roots and an agent", async () => {
  const { agentStorage, service, vault } = await startProjects();
  // The agent's id is built from the id of the vault that was found, not from the string passed
  // here, which is why the agent is looked up under `VAULT` at the end.
  const created = await service.createProject("1a", { name: "Garden", description: "Beds" });
  if (!created.success) throw new Error(created.error);
  const { project } = created;
  const { guid, _id: projectId, datastoreId } = project;
  expect(project).toMatchObject({
    name: "Garden",
    description: "Beds",
    status: "active",
    metadata: { icon: "lucide:folder-kanban" },
    datastoreName: "Garden [Internal]",
  });
  expect(vault.get("SELECT * FROM datastore WHERE _id = ?", datastoreId)).toMatchObject({
    source_domain: "project",
    source_uri: `project://${guid}`,
  });
  expect(vault.all("SELECT name FROM datasource")).toEqual([{ name: `project-${guid}` }]);
  // Each root's uid is made of the project's guid and the root's type. Its path is a JSON array
  // with nothing but its own uid, as there is no block above it, and its metadata key is the type
  // plus `_uid`, for example `document_root_uid`.
  const roots = ["document_root", "annotations_root"].map((type) => ({
    type,
    uid: `project_${guid}_${type}`,
    key: `${type}_uid`,
    path: JSON.stringify([`project_${guid}_${type}`]),
  }));
  // The join runs through the datastore's metadata, so a root block whose uid is not registered
  // there would be missing from the result. Sorting by block id also fixes the order in which the
  // roots are made: the document root, then the annotations root.
  expect(
    vault.all(
      `SELECT metadata ->> 'type' AS type, source_uid AS uid, id_path AS path, keys.key
       FROM block JOIN datastore_metadata ON datastore_metadata.value = source_uid
       JOIN datastore_metadata_keys AS keys ON keys._id = datastore_metadata.key ORDER BY block._id`,
    ),
  ).toEqual(roots);
  expect(await agentStorage.getAgent(`project:${VAULT}:${projectId}`)).toMatchObject({
    name: "Project Agent · Garden",
    vault_id: VAULT,
    project_id: String(projectId),
    owner_id: "user-1",
    model: null,
  });
});

it("A project that can't have an agent is not created", async () => {
  const { service, vault } = await startProjects();
  const { AgentStorage } = await import("../agent/agents/agent-storage.ts");
  // Patching the prototype reaches the storage object that the service already holds. Only the
  // next insertion fails, so a second attempt within this test would get through.
  vi.spyOn(AgentStorage.prototype, "insertProjectAgent").mockRejectedValueOnce(new Error("disk full"));
  expect(await service.createProject(VAULT, { name: "Garden" })).toEqual({
    success: false,
    error: "disk full",
  });
  // The project's rows have been written by the time the agent is refused. Empty tables therefore
  // show that the service deleted them again, not that it never wrote them. The table's name is
  // passed as the message, to tell which one failed.
  for (const table of ["project", "datastore", "datasource", "block", "datastore_metadata"]) {
    expect(vault.all(`SELECT * FROM ${table}`), table).toEqual([]);
  }
});

it("Deleting a project takes all that is its own and nothing else", async () => {
  const { addDatastore, addProject, service, vault } = await startProjects();
  const garden = await addProject("Garden");
  const kitchen = await addProject("Kitchen");
  const letters = addDatastore("Letters", ["roses"]);
  // Both projects get the same rules, the same member and a collection each. A deletion that
  // forgot to filter by project would take Kitchen's rows too, and the checks below would notice.
  for (const projectId of [garden, kitchen]) {
    const rule = { projectId, action: "include" } as const;
    await service.addScopeRule(VAULT, { ...rule, ruleType: "datastore", targetId: String(letters) });
    await service.addScopeRule(VAULT, { ...rule, ruleType: "saved_search", targetId: "roses" });
    await service.addMember(VAULT, { projectId, memberType: "block", memberId: "roses" });
    const collection = addRow(vault, "vault_collection", {});
    addRow(vault, "vault_collection_project", { project_id: projectId, collection_id: collection });
  }
  const searchBlocks = "SELECT project_id AS id FROM project_scope_search_blocks ORDER BY id";
  // Adding a saved search rule returns before its hits are stored. Both projects must have their
  // one hit before the deletion, or the later check of this table would say nothing about Garden's
  // row.
  await vi.waitFor(
    () => expect(vault.all(searchBlocks)).toEqual([{ id: garden }, { id: kitchen }]),
    PATIENCE,
  );

  const sql = "SELECT _id AS id FROM block WHERE metadata ->> 'type' = 'document_root'";
  const documents = vault.all<{ id: number }>(sql).map(({ id }) => id);
  const sources = loadBlocksForHydration(vault, documents);
  const kind = {
    entitySubtype: "summary",
    entityVariant: "",
    entityProperties: {},
    augmentationMetadata: {},
  };
  // Each project's document root gets one derived text whose content is the guid of the datastore
  // it came from. After the deletion, the content of what is left tells which project it belonged
  // to.
  const texts = [...sources.values()].map((source) => ({ ...kind, source, content: source.datastoreGuid }));
  writeAugmentationBlocks(vault, texts);

  expect(await service.deleteProject(VAULT, garden)).toEqual({ success: true });
  const { guid } = vault.get<{ guid: string }>("SELECT guid FROM datastore WHERE name GLOB 'Kitchen*'")!;
  expect(vault.all("SELECT content FROM block WHERE source_uid GLOB 'augmentation:*'")).toEqual([
    { content: guid },
  ]);
  // Letters stays although Garden had a rule that pointed to it: a project owns its internal
  // datastore, not the ones its scope refers to. Derived texts has to stay as well, since
  // Kitchen's text is still needed.
  expect(vault.all("SELECT name FROM datastore ORDER BY name")).toEqual([
    { name: "Derived texts" },
    { name: "Kitchen [Internal]" },
    { name: "Letters" },
  ]);
  for (const table of [
    "project_scope_rule",
    "project_member",
    "project_scope_search_blocks",
    "vault_collection_project",
  ]) {
    // `DISTINCT` folds rows of the same project, such as Kitchen's two scope rules, into one. The
    // comparison thus asks only whose rows remain, and it also fails if Kitchen's rows are gone.
    expect(vault.all(`SELECT DISTINCT project_id AS id FROM ${table}`), table).toEqual([{ id: kitchen }]);
  }
  expect(vault.all("SELECT DISTINCT _id AS id FROM project")).toEqual([{ id: kitchen }]);
  expect(vault.all("SELECT name FROM datasource ORDER BY name")).toEqual([
    { name: "Kestrune" },
    { name: "Letters source" },
    { name: expect.stringMatching(/^project-/) },
  ]);
  // No project has this number. The service still runs its deletion steps, finds nothing to delete
  // and reports success, which is what makes a repeated deletion harmless.
  expect(await service.deleteProject(VAULT, 99)).toEqual({ success: true });
});

it("A deleted document takes along what was derived from it, and nothing of the others", async () => {
  const { addProject, service, vault } = await startProjects();
  const projectId = await addProject();
  const kind = { entitySubtype: "summary", entityVariant: "", entityProperties: {} };
  // Derives a summary from a block and returns the id of the summary's own block, so that the
  // result can be fed back in as the source of another summary.
  const sumUp = (id: number, content: string) => {
    const source = loadBlocksForHydration(vault, [id]).get(id)!;
    const record = { ...kind, source, content, augmentationMetadata: { source_block_id: id } };
    return vault.transaction(() => writeAugmentationBlocks(vault, [record]))[0]!.augmentationBlockId;
  };
  // Makes a view with a single block in it and returns that block's id, which the service's answer
  // to the creation is not asked for here.
  const write = async (viewId: string, content: string) => {
    await service.createDocumentView(VAULT, projectId, viewId, { viewId });
    await service.createDocumentBlock(VAULT, projectId, { content, viewId });
    return (await service.listDocumentBlocks(VAULT, projectId, viewId)).blocks[0]!._id;
  };
  const roses = await write("plan", "Roses");
  // Builds a chain: "Roses" gives "About roses", which gives "Flowers". The last text has no
  // direct link to the document, so deleting it requires following the chain beyond the first
  // step.
  sumUp(sumUp(roses, "About roses"), "Flowers");
  // Loaded now and kept until the end, this is what somebody who is still writing a summary would
  // hold while the document changes underneath.
  const beingSummedUp = loadBlocksForHydration(vault, [roses]).get(roses)!;
  await service.replaceDocumentContent(VAULT, projectId, [{ content: "Tulips" }], "plan");
  sumUp(await write("costs", "Soil"), "About soil");
  const listTexts = () => vault.all("SELECT content FROM block WHERE source_uid GLOB 'augmentation:*'");
  // The two texts of the chain and the one about soil. Replacing "Roses" by "Tulips" removed none
  // of them and did not close the source; only the deletion of the view does both.
  expect(listTexts()).toHaveLength(3);
  expect(isSourceClosed(vault, beingSummedUp)).toBe(false);

  expect(await service.deleteDocumentView(VAULT, projectId, "plan")).toEqual({ success: true });
  expect(listTexts()).toEqual([{ content: "About soil" }]);
  // With the view gone the source counts as closed, so a summary that was begun before the
  // deletion can be recognised as having nowhere to belong.
  expect(isSourceClosed(vault, beingSummedUp)).toBe(true);
  const views = (await service.listDocumentViews(VAULT, projectId)).views.map(({ id }) => id);
  expect(views).toEqual([expect.stringContaining("document_root"), "costs"]);
});

it("What is written in a project goes to no embedding model", async () => {
  const { addDatastore, addProject, vault } = await startProjects();
  await addProject();
  const search = { modelKey: "any", vectorsSince: 0, isCloud: true, excludedGuids: [] };
  // The project already has a datastore with its two root blocks, and `excludedGuids` is empty, so
  // it is the search itself that passes over it.
  expect(await findOwedDatastore(vault, search)).toBeUndefined();
  const datastoreId = addDatastore("Letters", ["roses"]);
  // The same search does return an ordinary datastore. Without this counterpart, the `undefined`
  // above could simply come from arguments that match nothing.
  expect(await findOwedDatastore(vault, search)).toMatchObject({ datastoreId });
});

it("A deletion that was cut off can be repeated", async () => {
  const { addProject, agentStorage, service, vault } = await startProjects();
  const projectId = await addProject();
  const { AgentStorage } = await import("../agent/agents/agent-storage.ts");
  // The agent is the first thing that the service deletes. If that fails, it stops before touching
  // the vault, so both the project and its agent must still be there.
  vi.spyOn(AgentStorage.prototype, "deleteAgent").mockRejectedValueOnce(new Error("locked"));
  await expect(service.deleteProject(VAULT, projectId)).rejects.toSatisfy(AgentDeleteFailedError.is);
  expect((await service.getProjectById(VAULT, projectId)).project).not.toBeNull();
  expect(await agentStorage.getAgent(`project:${VAULT}:${projectId}`)).not.toBeNull();

  // The trigger makes the deletion of the datasource fail, which comes after the agent has gone.
  // The project's row has to survive this, because it is what a second attempt starts from.
  vault.run("CREATE TRIGGER keep BEFORE DELETE ON datasource BEGIN SELECT raise(ABORT, 'kept'); END");
  await expect(service.deleteProject(VAULT, projectId)).rejects.toSatisfy(ProjectDeleteCascadeError.is);
  expect((await service.getProjectById(VAULT, projectId)).project).not.toBeNull();
  vault.run("DROP TRIGGER keep");
  // By now there is no agent left to delete. The repeated call must get past that step and finish
  // with the rows.
  expect(await service.deleteProject(VAULT, projectId)).toEqual({ success: true });
  expect(await service.getProjectById(VAULT, projectId)).toEqual({ project: null });
});

it("Lists have the latest edits first, and a changed layout is no edit", async () => {
  const { addProject, service, vault } = await startProjects();
  const ids = [await addProject("A"), await addProject("B"), await addProject("C")] as const;
  // Small, distinct times put C first and A last, and lie far below the present time, so any
  // project edited from here on moves ahead of the untouched ones. B's metadata is made unreadable
  // as JSON.
  vault.run("UPDATE project SET mtime = _id, metadata = iif(_id = ?, 'damaged', metadata)", ids[1]);
  const names = async (status?: "archived" | "all") =>
    (await service.listProjects(VAULT, { status })).projects.map(({ name }) => name);

  expect(await names()).toEqual(["C", "B", "A"]);
  await service.updateWorkspaceLayout(VAULT, ids[0], { left: 20 });
  await service.updateWorkspaceLayout(VAULT, ids[1], { left: 30 });
  expect(await names()).toEqual(["C", "B", "A"]);
  const metadata = async (id: number) => (await service.getProjectById(VAULT, id)).project?.metadata;
  expect(await metadata(ids[0])).toEqual({ icon: "lucide:folder-kanban", workspaceLayout: { left: 20 } });
  // B's damaged metadata could not be read, so the layout is stored alone. A's was intact and kept
  // its icon beside the layout.
  expect(await metadata(ids[1])).toEqual({ workspaceLayout: { left: 30 } });

  const described = await service.updateProject(VAULT, ids[0], { description: "First" });
  expect(described).toMatchObject({
    project: { name: "A", description: "First", metadata: { icon: "lucide:folder-kanban" } },
  });
  expect(await names()).toEqual(["A", "C", "B"]);
  await service.archiveProject(VAULT, ids[2]);
  expect(await names()).toEqual(["A", "B"]);
  expect(await names("archived")).toEqual(["C"]);
  expect(await names("all")).toHaveLength(3);
  await service.unarchiveProject(VAULT, ids[2]);
  // Archiving and unarchiving count as edits and renew the time, so C comes back ahead of A, which
  // was edited earlier, instead of returning to its old place.
  expect(await names()).toEqual(["C", "A", "B"]);
  // A missing project is answered with a refusal that the caller can read; none of these promises
  // is rejected.
  for (const change of [
    service.archiveProject(VAULT, 99),
    service.updateWorkspaceLayout(VAULT, 99, {}),
    service.resolveProjectScope(VAULT, 99),
  ]) {
    expect(await change).toEqual({ success: false, error: "Project not found" });
  }
});

it.each(["project_member", "project_member_deprecated"])("Members have names in %s", async (table) => {
  const { addDatastore, addProject, service, vault } = await startProjects();
  // The renaming happens before any project or member exists, so adding, counting, naming,
  // removing and deleting all have to work with whichever table name the vault has.
  if (table !== "project_member") vault.run(`ALTER TABLE project_member RENAME TO ${table}`);
  const projectId = await addProject();
  const letters = addDatastore("Letters", ["x".repeat(100)]);
  addRow(vault, "block", { source_uid: "blank", content: "", datastore: letters });
  // Each entry is a type, an id and the expected name. A block is named by its content, cut from
  // 100 to 80 characters; one without content and a search get fixed names; a datastore that
  // doesn't exist gets no name.
  const members = [
    ["datastore", String(letters), "Letters"],
    ["datastore", "99", undefined],
    ["block", "x".repeat(100), "x".repeat(80)],
    ["block", "blank", "Empty block"],
    ["search", "1", "Untitled Search"],
  ] as const;
  for (const [memberType, memberId] of members) {
    const member = { projectId, memberType, memberId };
    expect(await service.addMember(VAULT, member)).toEqual({ success: true });
    // Adding the same member again succeeds without a second row. The count below proves it: five
    // members, one removed, leaves 4.
    expect(await service.addMember(VAULT, member)).toEqual({ success: true });
  }
  const named = (await service.getMembers(VAULT, projectId)).members;
  expect(named.map(({ memberType, memberId, displayName }) => [memberType, memberId, displayName])).toEqual(
    expect.arrayContaining(members as never),
  );
  await service.removeMember(VAULT, { projectId, memberType: "search", memberId: "1" });
  expect((await service.getMembers(VAULT, projectId, "search")).members).toEqual([]);
  expect((await service.getProjectById(VAULT, projectId)).project).toMatchObject({ memberCount: 4 });
  expect(await service.deleteProject(VAULT, projectId)).toEqual({ success: true });
});

it("A project's agent has the default agent's model until it gets its own, and remembers what it may do", async () => {
  const { addProject, agentStorage, forgottenAgents, service } = await startProjects();
  const projectId = await addProject();
  const agentId = `project:${VAULT}:${projectId}`;
  // Gives the model set on the agent itself, followed by the one that takes effect. The first is
  // null while the project relies on the default agent.
  const models = async () => {
    const answer = await service.getAgentConfig(VAULT, projectId);
    return answer.success && [answer.config.explicit.model, answer.config.resolved.model];
  };
  // The default agent has not been stored yet, so there is nothing to fall back on and both are
  // null.
  expect(await models()).toEqual([null, null]);
  await agentStorage.createAgent(agentStorage.fromConfiguration(DEFAULT_SYSTEM_AGENT));
  const { model } = (await agentStorage.getAgent(DEFAULT_AGENT_ID))!;
  expect(await models()).toEqual([null, model]);
  await service.updateAgentConfig(VAULT, projectId, { model: "grok-4" });
  expect(await models()).toEqual(["grok-4", "grok-4"]);

  await agentStorage.updateAgent(agentId, { autonomy_memory: '{"old": {"sideEffectClass": "read"}}' });
  const grants = async () => JSON.parse((await agentStorage.getAgent(agentId))?.autonomy_memory ?? "null");
  const grant = (toolId: string) => ({ toolId, sideEffectClass: "write" }) as const;
  // Both grants start before either is finished. If each read the stored memory and wrote it back
  // independently, the later one would erase the earlier; both must be found. The entry `old` does
  // not outlast them.
  await Promise.all([
    service.rememberToolAutonomy(VAULT, projectId, grant("a.one")),
    service.rememberToolAutonomy(VAULT, projectId, grant("a.two")),
  ]);
  expect(Object.keys(await grants()).sort()).toEqual(["a.one", "a.two"]);
  expect(forgottenAgents).toEqual([agentId, agentId]);
  // A patch replaces the remembered tools as a whole, so `a.one` and `a.two` are gone afterwards.
  // An empty list, as in the next patch, is stored as null, and a null model returns the project
  // to the default agent's.
  await service.updateAgentConfig(VAULT, projectId, { toolAutonomy: [grant("a.three")] });
  expect(await grants()).toEqual({ "a.three": { sideEffectClass: "write", grantedAt: expect.any(Number) } });
  await service.updateAgentConfig(VAULT, projectId, { model: null, toolAutonomy: [] });
  expect([await grants(), await models()]).toEqual([null, [null, model]]);

  const unknown = { success: false, error: `Agent row not found for 'project:${VAULT}:99'` };
  expect(await service.getAgentConfig(VAULT, 99)).toEqual(unknown);
  expect(await service.updateAgentConfig(VAULT, 99, { model: "x" })).toEqual(unknown);
  // An empty patch has nothing to store, so the agent is not even looked up and the call succeeds
  // for a project that doesn't exist.
  expect(await service.updateAgentConfig(VAULT, 99, {})).toEqual({ success: true });
  expect(await service.rememberToolAutonomy(VAULT, 99, grant("a.one"))).toEqual(unknown);
});
