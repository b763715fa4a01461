import { expect, it, vi } from "vitest";
import { startProjects, VAULT } from "../../../projects/testing/start-projects.ts";
import { bindServices } from "../../../testing/bind-services.ts";
import { resolveProjectPromptContributions } from "./project-prompt.ts";
import {
  resolveProjectCoverageForRun,
  resolveRuntimeScopeAuthority,
} from "./resolve-runtime-scope-authority.ts";

async function openProject() {
  const { subsystem, addProject, service } = await startProjects();
  bindServices({ ProjectSubsystem: subsystem });
  return { service, projectId: await addProject("Harbours") };
}

const unbound = { resolveAgentProjectId: async () => null, getParsedThreadScopeLock: async () => null };

it("has an assistant read its project's instructions and the documents that are still there", async () => {
  const { service, projectId } = await openProject();
  const note = { markdown: "Be brief", content: "", isInstruction: true };
  await service.replaceDocumentContent(VAULT, projectId, [note]);
  for (const [viewId, markdown] of Object.entries({ costs: "The rent is 900", plan: "Buy a boat" })) {
    await service.createDocumentView(VAULT, projectId, viewId, { viewId });
    await service.replaceDocumentContent(VAULT, projectId, [{ markdown, content: "" }], viewId);
  }

  const includedDocumentViewIds = ["0", " ", "gone", "plan", "costs"];
  const read = async (inputBudget = 4000) => {
    const run = { executionId: "run-1", threadId: "thread-1", agentId: "agent-1", vaultId: VAULT };
    const { contributions } = await resolveProjectPromptContributions(
      { ...run, scopeParams: { projectId }, userQuery: "", hasTool: () => true, inputBudget },
      { getThreadMetadata: async () => ({ includedDocumentViewIds }) },
    );
    return contributions.map(({ content }) => content);
  };
  expect(await read()).toEqual([
    "Be brief",
    '<document title="plan" viewId="plan">\nBuy a boat\n</document>',
    '<document title="costs" viewId="costs">\nThe rent is 900\n</document>',
  ]);
  const [, plan, costs] = await read(27);
  expect(plan).toContain("Buy a boat");
  expect(costs).toMatch(/>\nThe .{1,9}\n\n\[Only a part stands here\. To read the rest: vault\.getDocument/);
  vi.spyOn(service, "listDocumentViews").mockRejectedValue(new Error("The disk is full"));
  expect(await read()).toEqual(["Be brief"]);
  vi.spyOn(service, "getProjectById").mockRejectedValue(new Error("The disk is full"));
  expect(await read()).toEqual([]);
});

it("keeps a run to the project that its agent works for, and refuses it where that can't be told", async () => {
  const { service, projectId } = await openProject();
  const agentId = `project:${VAULT}:${projectId}`;
  const run = { agentId, vaultId: VAULT, threadId: "thread-1", requestedScopeParams: { datastoreIds: [99] } };
  const bound = { ...unbound, resolveAgentProjectId: async () => String(projectId) };
  expect(await resolveRuntimeScopeAuthority(run, bound)).toMatchObject({
    scopeParams: { projectId: String(projectId), datastoreIds: [] },
    datastoreScope: { source: "project", datastoreIds: [] },
  });
  await expect(resolveRuntimeScopeAuthority({ ...run, vaultId: "" }, unbound)).rejects.toThrow(
    `Project agent ${agentId} is not valid for vault <missing>`,
  );
  const resolve = resolveProjectCoverageForRun;
  await expect(resolve("", "7")).rejects.toThrow(
    "Cannot resolve project scope for project 7: vaultId missing",
  );
  await expect(resolve(VAULT, "7.5")).rejects.toThrow(
    "Cannot resolve project scope for invalid projectId 7.5",
  );
  vi.spyOn(service, "resolveProjectScope").mockResolvedValue({ success: false, error: "It is gone" });
  await expect(resolve(VAULT, "7")).rejects.toThrow(
    "Project scope resolution failed for project 7: It is gone",
  );
});
