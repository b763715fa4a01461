import { expect, it } from "vitest";
import { tempInfrastructure } from "../../../../database/testing/temp-infrastructure.ts";
import { agentContext, userContext } from "../../../../database/testing/test-contexts.ts";
import { ActionRegistry } from "../../../action-registry/action-registry.ts";
import { openJobStore } from "../../jobs/open-job-store.ts";
import { ThreadManager } from "../threads/thread-manager.ts";
import { createListThreadArtifactsAction } from "./create-list-thread-artifacts-action.ts";

it("lists what a conversation left behind, for those who may read it", async () => {
  const dbInfra = tempInfrastructure();
  const { connectionManager, migrationManager } = dbInfra;
  await migrationManager.migrate("memory.db", "memory");
  const memory = connectionManager.getConnection("memory.db");
  const jobs = await openJobStore(connectionManager.getDatabasePath("jobs.db"), { publish: () => {} });
  const { id: threadId } = await new ThreadManager(memory).create({
    agentId: "archivist",
    vaultId: "vault-1",
  });
  const page = { executionId: "run-1", sourceType: "url", title: "A page", url: "https://a.example" };
  await jobs.recordCitation({ ...page, id: "citation-1", threadId });
  await jobs.recordToolCall({
    id: "call-1",
    threadId,
    executionId: "run-1",
    toolName: "vault_search",
    status: "success",
    args: { query: "the marked word" },
    result: { text: "The marked word is heron" },
  });
  jobs.close();

  const registry = new ActionRegistry();
  registry.register(createListThreadArtifactsAction({ dbInfra, openMemory: async () => memory }));
  const list = async (vaultId: string, datastoreScope?: object) => {
    const user = userContext(vaultId);
    if (datastoreScope) {
      const limits = { source: "request", vaultId, datastoreIds: ["1"], lockSource: "request" };
      user.updatePath("capabilities", "data", "datastoreScope", { ...limits, ...datastoreScope } as never);
    }
    return registry.invoke("agent.threadArtifacts.list", { threadId }, user, { surface: "in-app" });
  };
  // Both may have been recorded in the same millisecond.
  const both = (...artifacts: readonly object[]) => ({
    data: { artifacts: expect.arrayContaining(artifacts.map((each) => expect.objectContaining(each))) },
  });
  const resultPreview = { text: "The marked word is heron" };
  const found = both(
    { id: "citation:citation-1", actions: [expect.objectContaining({ kind: "open_link" })] },
    { title: "vault_search", details: expect.objectContaining({ resultPreview }) },
  );
  expect(await list("vault-1")).toMatchObject(found);
  expect(await list("vault-1", { threadId })).toMatchObject(found);
  expect(await list("vault-1", { threadId: "thread-2" })).toMatchObject({ data: { artifacts: [] } });
  expect(await list("vault-1", { projectId: "7" })).toMatchObject({ data: { artifacts: [] } });
  expect(await list("vault-2")).toMatchObject({ success: false });

  const agent = agentContext("trusted", "vault-1");
  const told = await registry.invoke("agent.threadArtifacts.list", { threadId }, agent, {
    surface: "in-app",
  });
  expect(told).toMatchObject(both({ title: "vault_search", summary: null }, { title: "citation" }));
  expect(JSON.stringify(told)).not.toMatch(/marked|A page|a\.example/);
});
