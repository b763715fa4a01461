import { expect, it, vi } from "vitest";
import { ProjectIpcChannel } from "../../../../shared/channels/projects.ts";
import { agentContext, userContext } from "../../database/testing/test-contexts.ts";
import type { HITLAdapter } from "../action-registry/hitl-adapter.ts";
import type { ProjectDocuments } from "./documents/project-documents.ts";
import { startProjects, VAULT } from "./testing/start-projects.ts";

it("An agent writes in a project only what a person allows, and reads nothing that is closed to it", async () => {
  const { actions, addProject, ask, events, subsystem, vault } = await startProjects();
  const requestApproval = vi.fn<HITLAdapter["requestApproval"]>(async () => ({ status: "approved" }));
  actions.setHITLAdapter({ requestApproval });
  const projectId = await addProject("Garden");
  const blocks = [
    { _id: 1, sourceUid: "p1", content: "Always answer in verse", markdown: "", sequence: 0 },
  ].map((block) => ({
    ...block,
    structureType: null,
    container: 1,
    metadata: null,
    createdTime: 1,
    editedTime: 1,
  }));
  const documents = {
    listDocumentBlocks: vi.fn(async () => ({ blocks })),
    deleteDocumentBlock: vi.fn(async () => ({ success: true }) as const),
  };
  subsystem.offerDocuments(documents as Partial<ProjectDocuments> as ProjectDocuments);
  const invoke = async (verb: string, caller = agentContext("trusted", VAULT)) => {
    const request = { vaultId: VAULT, projectId, sourceUid: "p1" };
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
  expect(documents.deleteDocumentBlock).not.toHaveBeenCalled();
  expect(await invoke("listDocumentBlocks", userContext(VAULT))).toEqual({ blocks });

  events.splice(0);
  const request = { projectId, sourceUid: "p1" };
  expect(await ask(ProjectIpcChannel.DELETE_DOCUMENT_BLOCK, request)).toEqual({ success: true });
  expect(events).toMatchObject([["datagrid:cache:invalidate", { entities: ["project-blocks"] }]]);
});
