import { expect, it, vi } from "vitest";
import { ProjectIpcChannel } from "../../../../shared/channels/projects.ts";
import type { DocumentBlock } from "../../../../shared/projects/project-documents.ts";
import { agentContext, userContext } from "../../database/testing/test-contexts.ts";
import type { HITLAdapter } from "../action-registry/hitl-adapter.ts";
import { escapeXmlText } from "../agent/agents/escape-xml-text.ts";
import { projectDocumentBlocks } from "../vault-query/tool-results/project-document-blocks.ts";
import { startProjects, VAULT } from "./testing/start-projects.ts";

it("An agent writes in a project only what a person allows, and reads nothing that is closed to it", async () => {
  const { actions, addProject, ask, events, service, vault } = await startProjects();
  const requestApproval = vi.fn<HITLAdapter["requestApproval"]>(async () => ({ status: "approved" }));
  actions.setHITLAdapter({ requestApproval });
  const projectId = await addProject("Garden");
  await service.createDocumentBlock(VAULT, projectId, { content: "Always answer in verse" });
  const { blocks } = await service.listDocumentBlocks(VAULT, projectId);
  const { sourceUid } = blocks[0]!;
  const invoke = async (verb: string, caller = agentContext("trusted", VAULT)) => {
    const request = { vaultId: VAULT, projectId, sourceUid };
    const result = await actions.invoke(`project.${verb}`, request, caller, { surface: "in-app" });
    return result.success ? result.data : result.error.type;
  };

  requestApproval.mockResolvedValueOnce({ status: "rejected" });
  expect(await invoke("deleteDocumentBlock")).toBe("hitl-rejected");
  expect(requestApproval.mock.lastCall?.[0].approvalData).toMatchObject({
    affects: "Garden",
    inputSummary: [{ value: "Always answer in verse" }],
  });
  expect(await invoke("listDocumentBlocks")).toEqual({ blocks });
  vault.run("UPDATE datastore SET ai_access = 'denied'");
  expect(await invoke("listDocumentBlocks")).toEqual({ blocks: [] });
  expect(await invoke("deleteDocumentBlock")).toBe("execution");
  expect(requestApproval).toHaveBeenCalledOnce();
  expect(await invoke("listDocumentBlocks", userContext(VAULT))).toEqual({ blocks });

  events.splice(0);
  const request = { projectId, sourceUid };
  expect(await ask(ProjectIpcChannel.DELETE_DOCUMENT_BLOCK, request)).toEqual({ success: true });
  expect(events).toMatchObject([["datagrid:cache:invalidate", { entities: ["project-blocks"] }]]);
});

it("What a model changes in a paragraph leaves the signs that it has read as entities", async () => {
  const { actions, addProject, service } = await startProjects();
  const requestApproval = vi.fn<HITLAdapter["requestApproval"]>(async () => ({ status: "approved" }));
  actions.setHITLAdapter({ requestApproval });
  const projectId = await addProject("Garden");
  const written = `Use <b>, "quotes" & &lt;b&gt;\n[B1]`;
  await service.createDocumentBlock(VAULT, projectId, { content: written });
  const act = (verb: string, input: object = {}) => {
    const request = { vaultId: VAULT, projectId, ...input };
    return actions.invoke(`project.${verb}`, request, agentContext("trusted", VAULT), { surface: "in-app" });
  };
  const read = async () => {
    const result = await act("listDocumentBlocks");
    const { text } = projectDocumentBlocks(result.success && result.data)!;
    const { blocks } = JSON.parse(text) as { blocks: { sourceUid: string; markdown: string }[] };
    return blocks[0]!;
  };
  const { sourceUid, markdown } = await read();
  expect(markdown).not.toContain("<b>");
  await act("updateDocumentBlock", { sourceUid, content: `${markdown}!` });
  expect(requestApproval.mock.lastCall?.[0].approvalData?.inputSummary).toContainEqual(
    expect.objectContaining({ value: `${written}!` }),
  );
  await act("replaceDocumentContent", { rows: [{ sourceUid, markdown: escapeXmlText(`${written}?`) }] });
  const { blocks } = await service.listDocumentBlocks(VAULT, projectId);
  expect(blocks[0]?.markdown).toBe(`${written}?`);
});

it("A project's assistant works in its own project's documents, whatever it says, and asks before each change", async () => {
  const { actions, addProject, service } = await startProjects();
  const requestApproval = vi.fn<HITLAdapter["requestApproval"]>(async () => ({ status: "approved" }));
  actions.setHITLAdapter({ requestApproval });
  const garden = await addProject("Garden");
  const kitchen = await addProject("Kitchen");
  const { datastoreId } = (await service.getProjectById(VAULT, garden)).project!;
  const gardener = agentContext("trusted", VAULT);
  gardener.updatePath("actorId", `project:${VAULT}:${garden}`);
  gardener.updatePath("capabilities", "data", "datastoreScope", {
    source: "project",
    vaultId: VAULT,
    datastoreIds: [String(datastoreId)],
    lockSource: "project-live",
  });
  const invoke = async (verb: string, input: object = {}) => {
    const request = { vaultId: VAULT, ...input };
    const result = await actions.invoke(`project.${verb}`, request, gardener, { surface: "in-app" });
    return result.success ? result.data : result.error;
  };
  const added = { success: true, block: { sourceUid: expect.any(String) } };
  expect(await invoke("createDocumentBlock", { content: "Buy seeds" })).toMatchObject(added);
  expect(await invoke("createDocumentBlock", { content: "Dig", projectId: kitchen })).toMatchObject(added);
  const read = async () => ((await invoke("listDocumentBlocks")) as { blocks: DocumentBlock[] }).blocks;
  const [seeds, digging] = await read();
  expect([seeds?.content, digging?.content]).toEqual(["Buy seeds", "Dig"]);
  const { sourceUid } = seeds!;
  expect(await invoke("updateDocumentBlock", { sourceUid, content: "Buy bulbs" })).toEqual({ success: true });
  const rows = [{ sourceUid }, { markdown: "Wait for *spring*" }];
  expect(await invoke("replaceDocumentContent", { rows })).toEqual({ success: true });
  expect((await read()).map(({ markdown, content }) => markdown || content)).toEqual([
    "Buy bulbs",
    "Wait for *spring*",
  ]);
  expect(requestApproval).toHaveBeenCalledTimes(4);
  expect(requestApproval.mock.lastCall?.[0].approvalData).toMatchObject({ affects: "Garden" });
  expect(await service.listDocumentBlocks(VAULT, kitchen)).toEqual({ blocks: [] });
});
