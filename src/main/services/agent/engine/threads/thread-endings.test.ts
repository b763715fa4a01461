import { expect, it, onTestFinished, vi } from "vitest";
import { applicationDatabase } from "../../../../database/testing/application-database.ts";
import { tempActorsDatabase } from "../../../../database/testing/temp-actors-database.ts";
import { tempFolder } from "../../../../libs/testing/temp-folder.ts";
import { AgentStorage } from "../../agents/agent-storage.ts";
import { SQLiteJobStore } from "../../jobs/sqlite-job-store.ts";
import { openConversation } from "../../memory/history/testing/open-conversation.ts";
import type { AgentMessage } from "../../memory/messages/agent-message.ts";
import { listForgotten } from "../../memory/threads/forgotten-threads.ts";
import { listFormerVersions } from "../../memory/threads/list-former-versions.ts";
import { AgentWorkspaceService } from "../../workspace/agent-workspace-service.ts";
import { AgentWorkspaceStore } from "../../workspace/agent-workspace-store.ts";
import { JobManager } from "../jobs/job-manager.ts";
import { openEngineStores } from "../open-engine-stores.ts";
import { ThreadSettlements } from "../thread-settlements.ts";
import { ThreadEndings } from "./thread-endings.ts";
import { ThreadSummaries } from "./thread-summaries.ts";

const ASKER = { contextId: "c", actorId: "archivist", actorType: "agent" } as const;
const QUESTION: Omit<AgentMessage, "id" | "threadId"> = {
  role: "user",
  content: "Hi",
  stepIndex: 0,
  tokenCount: null,
  createdAt: "2026",
};

/** A conversation in which an answer is being written, which takes a moment to end. */
async function startAnswer() {
  const { connection, threadId, say } = await openConversation();
  const said = await say(10, 10, 10);
  const stores = openEngineStores(connection);
  const jobStore = new SQLiteJobStore(":memory:");
  onTestFinished(() => jobStore.close());
  const settlements = new ThreadSettlements();
  const jobs = new JobManager(jobStore);
  onTestFinished(() => jobs.stop());
  jobs.on("execute", ({ signal }) => {
    const release = settlements.markThreadChatActive(threadId);
    signal.addEventListener("abort", async () => {
      await stores.messageStore.append(threadId, [{ ...said[1]!, id: "partial" }]);
      release();
    });
  });
  await jobs.initialize();
  await jobs.submit({ type: "chat", source: "user", input: { threadId, prompt: "Secret" } });
  await vi.waitFor(() => expect(jobs.getActiveCount()).toBe(1));
  const publish = vi.fn();
  const erase = vi.fn(async () => {});
  const cancelRequest = vi.fn(async () => true);
  const workspace = (await applicationDatabase("agent-workspace")).connection;
  const files = new AgentWorkspaceService({
    store: new AgentWorkspaceStore(() => workspace),
    storageRoot: tempFolder(),
  });
  const storage = new AgentStorage(await tempActorsDatabase());
  const endings = new ThreadEndings({
    stores,
    jobStore,
    jobs,
    settlements,
    publisher: { publish },
    questions: { cancelRequest },
    traces: { erase },
    workspaces: { open: async () => files },
    summaries: new ThreadSummaries({ ...stores, storage }),
  });
  return { files, threadId, said, stores, jobStore, jobs, publish, erase, cancelRequest, endings };
}

it("deletes a conversation with all that belongs to it, once its answer has ended", async () => {
  const { threadId, stores, jobStore, publish, erase, cancelRequest, endings } = await startAnswer();
  const { id: requestId } = await jobStore.createRequest({
    executionId: "an action",
    type: "approval",
    title: "Delete",
    metadata: { threadId },
    requestedBy: ASKER,
    respondTo: ASKER,
  });
  await endings.deleteThreads([threadId, "unknown"]);
  expect(cancelRequest.mock.calls).toEqual([[requestId]]);
  expect(await stores.threadManager.get(threadId)).toBeNull();
  expect(await stores.messageStore.getMessageCount(threadId)).toBe(0);
  expect(await jobStore.getJobsByThread(threadId)).toMatchObject([{ status: "cancelled" }]);
  expect(listForgotten(stores.connection)).toHaveLength(2);
  expect(erase).toHaveBeenCalledTimes(1);
  expect(publish).toHaveBeenCalledWith("agent:memory-cleared", { threadId, scope: "thread" });
});

it("deletes one conversation, and knows which earlier versions could go with it", async () => {
  const { stores, endings } = await startAnswer();
  const { connection, threadManager, messageStore } = stores;
  const begin = async (title: string) => {
    const { id } = await threadManager.create({ agentId: "archivist", vaultId: "vault-1", title });
    await messageStore.append(id, [{ ...QUESTION, id: `question of ${id}` }]);
    return id;
  };
  const askAgain = async (threadId: string) => {
    const [message] = await messageStore.getMessages(threadId);
    const { id } = await endings.branchThread({ threadId, messageId: message!.id });
    await messageStore.append(id, [{ ...QUESTION, id: `question of ${id}` }]);
    return id;
  };
  const listFormer = (...threadIds: string[]) => listFormerVersions(connection, threadIds);

  const first = await begin("Asked twice again");
  const second = await askAgain(first);
  const third = await askAgain(second);
  expect(listFormer(third)).toEqual([first, second]);
  await endings.deleteThreads([third]);
  expect(await threadManager.get(second)).toMatchObject({ status: "archived" });

  const takenOut = await begin("Taken out of the archive");
  const instead = await askAgain(takenOut);
  await threadManager.updateStatus(takenOut, "active");
  expect(listFormer(instead)).toEqual([]);

  const shared = await begin("Two go on from it");
  const one = await askAgain(shared);
  const other = await askAgain(shared);
  expect([listFormer(one), listFormer(one, other)]).toEqual([[], [shared]]);

  const source = await begin("Went on with another model");
  const metadata = { parentThreadId: source, forkType: "cross-provider-switch" };
  const { id: elsewhere } = await threadManager.create({ agentId: "a", vaultId: "vault-1", metadata });
  await threadManager.archive(source);
  expect(listFormer(elsewhere)).toEqual([]);
});

it("clears a conversation once its answer has ended, or all that a vault shows", async () => {
  const { threadId, stores, jobStore, publish, erase, endings } = await startAnswer();
  const { threadManager, messageStore } = stores;
  await endings.clearMemory({ threadId });
  expect(await jobStore.getJobsByThread(threadId)).toMatchObject([{ status: "cancelled" }]);
  expect(await messageStore.getMessageCount(threadId)).toBe(0);
  expect(await threadManager.get(threadId)).toMatchObject({ status: "archived" });
  expect(erase).toHaveBeenCalledTimes(1);

  const begin = async (vaultId: string) => {
    const { id } = await threadManager.create({ agentId: "archivist", vaultId });
    await messageStore.append(id, [{ ...QUESTION, id: `question of ${id}` }]);
    return id;
  };
  const here = await begin("vault-1");
  const shared = await begin("");
  const elsewhere = await begin("vault-2");
  await threadManager.archive(shared);
  await endings.clearMemory({ scope: "all", vaultId: "vault-1" });
  expect([...(await messageStore.getMessageCounts([here, shared, elsewhere])).keys()]).toEqual([elsewhere]);
  expect(publish).toHaveBeenCalledWith("agent:memory-cleared", { scope: "all", vaultId: "vault-1" });
  expect(publish).toHaveBeenCalledWith(
    "agent:thread-updated",
    expect.objectContaining({ threadId: here, status: "archived" }),
  );
  await expect(endings.clearMemory({})).rejects.toThrow("requires its threadId");
});

it("ends every answer before all conversations are deleted", async () => {
  const { threadId, stores, jobStore, endings } = await startAnswer();
  await endings.stopAllAnswers();
  expect(await jobStore.listOpenChats()).toEqual([]);
  // All that it still said is there by now.
  expect(await stores.messageStore.getMessage(threadId, "partial")).toBeTruthy();
});

it("lets a conversation go on in a branch, with what was attached to it", async () => {
  const { files, threadId, said, stores, jobStore, publish, endings } = await startAnswer();
  const scope = { vaultId: "vault-1", scopeLockHash: "scope" };
  const { workspaceId } = await files.ensureWorkspace({ ...scope, threadId });
  for (const grantId of ["g1", "asked anew"]) {
    await files.materializeAttachment({
      workspaceId,
      attachmentId: "a1",
      grantId,
      bytes: Buffer.from("Hello"),
      originalName: "plan.txt",
      sourceKind: "pending_upload",
      custodyTier: "workspace_projection",
      mimeType: "text/plain",
    });
  }
  const attachments = [{ kind: "file", name: "plan.txt", grantId: "asked anew" }] as const;
  await stores.messageStore.append(threadId, [{ ...said[2]!, attachments: [...attachments] }]);

  const branch = await endings.branchThread({ threadId, messageId: said[2]!.id });
  const copy = await files.ensureWorkspace({ ...scope, threadId: branch.id });
  const [file, ...others] = await files.listManifest(copy.workspaceId);
  expect(others).toEqual([]);
  expect(file).toMatchObject({ grantId: "g1", originalName: "plan.txt" });
  const { logicalPath } = file!;
  const { bytes } = await files.readManifestFile({ workspaceId: copy.workspaceId, logicalPath });
  expect(bytes.toString()).toBe("Hello");
  expect(branch).toMatchObject({ status: "active", metadata: { parentThreadId: threadId } });
  expect(await jobStore.getJobsByThread(threadId)).toMatchObject([{ status: "cancelled" }]);
  expect(await stores.threadManager.get(threadId)).toMatchObject({ status: "archived" });
  expect(publish.mock.calls.map(([, { threadId: id, status }]) => [id, status])).toEqual([
    [threadId, "archived"],
    [branch.id, "active"],
  ]);
  await expect(endings.branchThread({ threadId, messageId: "gone" })).rejects.toThrow(
    "Message gone not found",
  );
});
