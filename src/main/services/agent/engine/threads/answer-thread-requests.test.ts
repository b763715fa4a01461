/*
 * Drives the conversation requests through their channels, as the window would, on a freshly
 * started agent system per test. Where a test needs messages without running a model, it appends
 * them straight to the memory that the engine reads. The tests cover the order of the list, the
 * life of a conversation from its start through branching to deletion, and the search through what
 * was said.
 */
import { expect, it, vi } from "vitest";
import type {
  AgentThreadSummary,
  FoundConversation,
  ThreadListPage,
} from "../../../../../../shared/agent/agent-threads.ts";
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
  // Times are compared in milliseconds, and both conversations could otherwise be created within
  // the same one. Waiting for the clock to move on makes their order certain.
  await vi.waitUntil(() => Date.now() > older.updated);
  await ask(AgentIpcChannel.CREATE_THREAD, { title: "Newer" });
  expect(await list()).toEqual(["Newer", "Older"]);
  const { engine } = await agents.engine.open();
  // A new prompt in the older conversation must be enough to move it to the top.
  await engine.submitChat({ threadId: older.id, prompt: "And now?" });
  expect(await list()).toEqual(["Older", "Newer"]);
});

it("has the window begin, change, branch and delete the conversations of the user's vault", async () => {
  const { agents, ask } = await startAgents();
  // Takes the channel by its key and casts the answer, so the result type is the test's claim and
  // isn't checked.
  const request = async <Result>(channel: keyof typeof AgentIpcChannel, payload: object) =>
    (await ask(AgentIpcChannel[channel], payload)) as Result;
  const list = async () => (await request<ThreadListPage>("LIST_THREADS", {})).threads.map(({ id }) => id);

  const { id: threadId } = await request<AgentThreadSummary>("CREATE_THREAD", { title: "Plans" });
  expect(await list()).toEqual([threadId]);
  expect(await request("UPDATE_THREAD", { threadId, title: "Trips" })).toMatchObject({ title: "Trips" });
  expect(await request("GET_THREAD", { threadId, vaultId: VAULT })).toMatchObject({ title: "Trips" });

  const question = { id: "m1", role: "user", content: "Hi", stepIndex: 0, tokenCount: null } as const;
  // Opens the same memory that the requests read, which is why the message appended here shows up
  // in the history.
  const messages = new MessageStore(await agents.engine.openMemory());
  await messages.append(threadId, [{ ...question, createdAt: new Date().toISOString() }]);
  expect(await request("GET_HISTORY", { threadId })).toMatchObject({
    messages: [{ content: "Hi" }],
    total: 1,
  });
  const branch = await request<AgentThreadSummary>("BRANCH_THREAD", { threadId, messageId: "m1" });
  // The branch takes the place of the conversation that it came from, which is no longer listed
  // though it still exists.
  expect(await list()).toEqual([branch.id]);
  await messages.append(branch.id, [{ ...question, id: "m2", createdAt: new Date().toISOString() }]);
  const preview = await request("PREVIEW_THREAD_DELETION", { threadIds: [branch.id] });
  // Only the branch is named for deletion, and the preview points out the earlier conversation
  // that it grew from.
  expect(preview).toEqual({ formerIds: [threadId], copiedIds: [] });
  // Both ids are named, so neither the branch nor the hidden conversation behind it remains.
  await request("DELETE_THREADS", { threadIds: [threadId, branch.id] });
  expect(await request("GET_THREAD", { threadId })).toBeNull();
  expect(await list()).toEqual([]);
  expect(await request("GET_PROVIDERS", {})).toMatchObject({ providers: [] });
});

it("finds what was said, once for each conversation and not again in what was branched off", async () => {
  const { agents, ask } = await startAgents();
  const messages = new MessageStore(await agents.engine.openMemory());
  const begin = async (title: string, said: readonly string[]) => {
    const { id } = (await ask(AgentIpcChannel.CREATE_THREAD, { title })) as AgentThreadSummary;
    for (const [index, content] of said.entries()) {
      // Even positions are the user's and odd ones the assistant's, so "Bread-1" is an answer.
      const role = index % 2 === 0 ? "user" : "assistant";
      const message = { id: `${title}-${index}`, role, content, stepIndex: 0, tokenCount: null } as const;
      // The day is one digit after a fixed zero, so a conversation may have nine messages at most
      // before the date becomes invalid.
      await messages.append(id, [{ ...message, createdAt: `2026-05-0${index + 1}T08:00:00.000Z` }]);
    }
    return id;
  };
  const find = async (query: string) => {
    const answer = await ask(AgentIpcChannel.FIND_SAID, { query });
    const { conversations } = answer as { conversations: FoundConversation[] };
    return conversations.map(({ thread, messageId, text }) => [thread.title, messageId, text]);
  };
  const id = await begin("Bread", ["How long does Überteig rise?", "The dough rises overnight.", "And rye?"]);
  await begin("Rye and dough", ["Hi"]);
  // Word order doesn't matter, but both words must occur: the title "Rye and dough" has only one
  // of them and isn't found.
  expect(await find("rises dough")).toEqual([["Bread", "Bread-1", "The dough rises overnight."]]);
  // Case is ignored beyond ASCII as well, here for the letter Ü.
  expect(await find("überTEIG")).toMatchObject([["Bread", "Bread-0", expect.anything()]]);
  // A hit in the title has no message id and gives the title as its text. It comes before the hit
  // in a message.
  expect(await find("dough")).toEqual([
    ["Rye and dough", undefined, "Rye and dough"],
    ["Bread", "Bread-1", "The dough rises overnight."],
  ]);
  // The branch begins at the last message and so takes the earlier ones along. The search must
  // still give one hit, not one for each of the two conversations.
  await ask(AgentIpcChannel.BRANCH_THREAD, { threadId: id, messageId: "Bread-2" });
  expect(await find("rises")).toHaveLength(1);
  // Quotes ask for the words next to each other in this order, which rules out "Rye and dough".
  expect(await find('"and rye"')).toEqual([["Bread", "Bread-2", "And rye?"]]);
  // "user" occurs only as a role, and roles aren't searched.
  expect(await find("user")).toEqual([]);
});
