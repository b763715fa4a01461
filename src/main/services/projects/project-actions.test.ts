import { expect, it, vi } from "vitest";
import type { ActionSurface } from "../../../../shared/actions/action-capabilities.ts";
import type { ExecutionContext } from "../../database/context/execution-context.ts";
import { agentContext, userContext } from "../../database/testing/test-contexts.ts";
import type { HITLAdapter } from "../action-registry/hitl-adapter.ts";
import { startProjects, toThread, VAULT } from "./testing/start-projects.ts";

async function startWithActions() {
  const projects = await startProjects();
  const requestApproval = vi.fn<HITLAdapter["requestApproval"]>(async () => ({ status: "approved" }));
  projects.actions.setHITLAdapter({ requestApproval });
  /** What the action answers, or why it was refused. */
  const invoke = async (
    verb: string,
    input: object,
    context: ExecutionContext = userContext(VAULT),
    surface: ActionSurface = "in-app",
  ) => {
    const request = { vaultId: VAULT, ...input };
    const result = await projects.actions.invoke(`project.${verb}`, request, context, { surface });
    return result.success ? result.data : result.error;
  };
  return { ...projects, invoke, requestApproval };
}

function projectAgent(projectId: number, ...datastoreIds: number[]): ExecutionContext {
  const agent = agentContext("trusted", VAULT);
  agent.updatePath("actorId", `project:${VAULT}:${projectId}`);
  if (datastoreIds.length > 0) {
    agent.updatePath("capabilities", "data", "datastoreScope", {
      source: "project",
      vaultId: VAULT,
      datastoreIds: datastoreIds.map(String),
      lockSource: "project-live",
    });
  }
  return agent;
}

it("No text that an agent sends stands for the user's consent", async () => {
  const { addDatastore, addProject, invoke, requestApproval, threads, vault } = await startWithActions();
  const projectId = await addProject("Garden");
  threads.push(toThread("new"));
  const rule = {
    projectId,
    ruleType: "datastore",
    action: "include",
    targetId: String(addDatastore("Letters")),
    confirmationToken: "yes",
  };
  const callers = [
    [agentContext("trusted", VAULT), "in-app"],
    [userContext(VAULT), "mcp"],
  ] as const;
  for (const [caller, surface] of callers) {
    requestApproval.mockResolvedValueOnce({ status: "rejected" });
    expect(await invoke("addScopeRule", rule, caller, surface)).toMatchObject({ type: "hitl-rejected" });
    expect(requestApproval.mock.lastCall?.[0].approvalData).toMatchObject({
      affects: "Garden",
      impact: "Conversations that can read more: 1",
      inputSummary: [{ label: "Includes the datastore", value: "Letters" }],
    });
    for (const [verb, input] of [
      ["create", { name: "Kitchen" }],
      ["archive", { projectId }],
      ["delete", { projectId, confirmationName: "Garden" }],
    ] as const) {
      requestApproval.mockResolvedValueOnce({ status: "rejected" });
      expect(await invoke(verb, input, caller, surface), verb).toMatchObject({ type: "hitl-rejected" });
    }
  }
  expect(vault.all("SELECT name, status FROM project")).toEqual([{ name: "Garden", status: "active" }]);
  expect(vault.all("SELECT * FROM project_scope_rule")).toEqual([]);
  const { confirmationToken: _, ...bareRule } = rule;
  expect(await invoke("addScopeRule", bareRule)).toMatchObject({ type: "execution" });
  expect(await invoke("addScopeRule", bareRule, callers[0][0])).toMatchObject({ success: true });
});

it("Whoever is asked about a search sees the words that it looks for", async () => {
  const { addProject, invoke, requestApproval } = await startWithActions();
  const search = { ruleType: "saved_search", action: "include", targetId: "roses" };
  const rule = { ...search, projectId: await addProject("Garden"), metadata: { query: "password" } };
  await invoke("addScopeRule", rule, agentContext("trusted", VAULT));
  expect(requestApproval.mock.lastCall?.[0].approvalData).toMatchObject({
    inputSummary: [{ label: "Includes the results of the search", value: "password" }],
  });
});

it("The agent of a project hears of its own project alone, and only what its run may read", async () => {
  const { addDatastore, addProject, invoke, service, vault } = await startWithActions();
  const garden = await addProject("Garden");
  await addProject("Kitchen");
  const letters = addDatastore("Letters");
  const rule = { ruleType: "datastore", action: "include", targetId: String(letters) } as const;
  await service.addScopeRule(VAULT, { ...rule, projectId: garden });
  const own = (await service.getProjectById(VAULT, garden)).project!.datastoreId;

  const mine = projectAgent(garden, own, letters);
  expect(await invoke("listScopeRules", {}, mine)).toMatchObject({
    rules: [{ projectId: garden, targetName: "Letters" }],
    preview: { resolvedCount: 2 },
  });
  expect(await invoke("inspectBoundary", {}, mine)).toMatchObject({ resolvedCount: 2, truncated: false });
  const narrow = projectAgent(garden, own);
  expect(await invoke("listScopeRules", {}, narrow)).toMatchObject({
    rules: [],
    preview: { resolvedCount: 1 },
  });
  expect(await invoke("inspectBoundary", {}, narrow)).toMatchObject({ sample: [{ datastoreId: own }] });
  for (const stranger of [userContext(VAULT), agentContext("trusted", VAULT)]) {
    expect(await invoke("listScopeRules", {}, stranger)).toMatchObject({
      rules: [],
      preview: { resolvedCount: 0 },
    });
    expect(await invoke("inspectBoundary", {}, stranger)).toMatchObject({ resolvedCount: 0, sample: [] });
  }

  vault.run("UPDATE datastore SET ai_access = 'denied' WHERE _id = ?", letters);
  for (const verb of ["listScopeRules", "inspectBoundary"]) {
    expect(JSON.stringify(await invoke(verb, {}, mine)), verb).not.toContain("Letters");
  }
});

it("An agent can't have a project cover a datastore that isn't there for it", async () => {
  const { addDatastore, addProject, invoke, requestApproval, vault } = await startWithActions();
  const projectId = await addProject("Garden");
  const diary = addDatastore("Diary");
  vault.run("UPDATE datastore SET ai_access = 'denied' WHERE _id = ?", diary);
  for (const targetId of [String(diary), "999"]) {
    const rule = { projectId, ruleType: "datastore", action: "include", targetId };
    expect(await invoke("addScopeRule", rule, agentContext("trusted", VAULT))).toMatchObject({
      message: expect.stringContaining(`There is no datastore ${targetId} here.`),
    });
  }
  expect(requestApproval).not.toHaveBeenCalled();
});

it("A project that is closed to the AI isn't there for agents", async () => {
  const { addProject, invoke, requestApproval, vault } = await startWithActions();
  const garden = await addProject("Garden");
  const diary = await addProject("Diary");
  vault.run("UPDATE datastore SET ai_access = 'denied' WHERE name = 'Diary [Internal]'");
  const agent = agentContext("trusted", VAULT);
  expect(await invoke("list", {}, agent)).toMatchObject({ projects: [{ _id: garden }] });
  expect(await invoke("list", {})).toMatchObject({ projects: [{}, {}] });
  for (const confirmationName of ["Diary", "?"]) {
    expect(await invoke("delete", { projectId: diary, confirmationName }, agent)).toMatchObject({
      message: expect.stringContaining(`There is no project ${diary} here.`),
    });
  }
  const confined = { projectId: garden, ruleType: "datastore", action: "exclude", targetId: "1" };
  expect(await invoke("addScopeRule", confined, projectAgent(diary, 99))).toMatchObject({
    message: expect.stringContaining(`There is no project ${garden} here.`),
  });
  expect(requestApproval).not.toHaveBeenCalled();
});

it("Projects of another vault than the caller's are out of reach", async () => {
  const { addProject, invoke } = await startWithActions();
  const projectId = await addProject();
  const elsewhere = userContext("vault-2b", VAULT);
  expect(await invoke("list", {})).toMatchObject({ projects: [{ _id: projectId }] });
  expect(await invoke("list", {}, elsewhere)).toEqual({ projects: [] });
  expect(await invoke("archive", { projectId }, elsewhere)).toMatchObject({
    message: expect.stringContaining(`There is no project ${projectId} here.`),
  });
});
