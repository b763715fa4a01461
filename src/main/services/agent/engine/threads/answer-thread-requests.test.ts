import { expect, it, vi } from "vitest";
import type { AgentThreadSummary, ThreadListPage } from "../../../../../../shared/agent/agent-threads.ts";
import { AgentIpcChannel } from "../../../../../../shared/channels/agent.ts";
import { VAULT } from "../../../projects/testing/start-projects.ts";
import { MessageStore } from "../../memory/messages/message-store.ts";
import { startAgents } from "../../testing/start-agents.ts";

it("lists the conversation first in which somebody last wrote", async () => {
  const { agents, ask } = await startAgents();
  const list = async () => {
    const { threads } = (await ask(AgentIpcChannel.LIST_THREADS, {})) as ThreadListPage;
    return threads.map(({ title }) => title);
  };
  const older = (await ask(AgentIpcChannel.CREATE_THREAD, { title: "Older" })) as AgentThreadSummary;
  await vi.waitUntil(() => Date.now() > older.updated);
  await ask(AgentIpcChannel.CREATE_THREAD, { title: "Newer" });
  expect(await list()).toEqual(["Newer", "Older"]);
  const { engine } = await agents.engine.open();
  await engine.submitChat({ threadId: older.id, prompt: "And now?" });
  expect(await list()).toEqual(["Older", "Newer"]);
});

it("has the window begin, change, branch and delete the conversations of the user's vault", async () => {
  const { agents, ask } = await startAgents();
  const request = async <Result>(channel: keyof typeof AgentIpcChannel, payload: object) =>
    (await ask(AgentIpcChannel[channel], payload)) as Result;
  const list = async () => (await request<ThreadListPage>("LIST_THREADS", {})).threads.map(({ id }) => id);

  const { id: threadId } = await request<AgentThreadSummary>("CREATE_THREAD", { title: "Plans" });
  expect(await list()).toEqual([threadId]);
  expect(await request("UPDATE_THREAD", { threadId, title: "Trips" })).toMatchObject({ title: "Trips" });
  expect(await request("GET_THREAD", { threadId, vaultId: VAULT })).toMatchObject({ title: "Trips" });

  const question = { id: "m1", role: "user", content: "Hi", stepIndex: 0, tokenCount: null } as const;
  const messages = new MessageStore(await agents.engine.openMemory());
  await messages.append(threadId, [{ ...question, createdAt: new Date().toISOString() }]);
  expect(await request("GET_HISTORY", { threadId })).toMatchObject({
    messages: [{ content: "Hi" }],
    total: 1,
  });
  const branch = await request<AgentThreadSummary>("BRANCH_THREAD", { threadId, messageId: "m1" });
  expect(await list()).toEqual([branch.id]);
  await request("DELETE_THREADS", { threadIds: [branch.id] });
  expect(await list()).toEqual([]);
  expect(await request("GET_PROVIDERS", {})).toMatchObject({ providers: [] });
});
