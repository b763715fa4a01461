import { expect, it, vi } from "vitest";
import { ProjectIpcChannel } from "../../../../shared/channels/projects.ts";
import { agentContext, userContext } from "../../database/testing/test-contexts.ts";
import type { HITLAdapter } from "../action-registry/hitl-adapter.ts";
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
  expect(await invoke("deleteDocumentBlock")).toMatchObject({ success: false });
  expect(await invoke("listDocumentBlocks", userContext(VAULT))).toEqual({ blocks });

  events.splice(0);
  const request = { projectId, sourceUid };
  expect(await ask(ProjectIpcChannel.DELETE_DOCUMENT_BLOCK, request)).toEqual({ success: true });
  expect(events).toMatchObject([["datagrid:cache:invalidate", { entities: ["project-blocks"] }]]);
});
