/*
 * Runs ThreadManager against a database in memory, from edits of title, status and metadata
 * through paged lists, clearing, forking and branching to deletion and runs. Most tests start from
 * openThreads, which writes messages by plain SQL; the one for branching starts from
 * openConversation, because it needs the stores for messages and summaries. Several checks go past
 * the manager and read tables or the notes of forgotten conversations directly.
 */
import { expect, it } from "vitest";
import { addRow } from "../../../../database/testing/add-row.ts";
import { applicationDatabase } from "../../../../database/testing/application-database.ts";
import { openConversation } from "../history/testing/open-conversation.ts";
import { StepJournalStore } from "../journal/step-journal-store.ts";
import { MessagePartsStore } from "../parts/message-parts-store.ts";
import { listForgotten } from "./forgotten-threads.ts";
import { nameNewThread } from "./name-new-thread.ts";
import { ThreadManager } from "./thread-manager.ts";

async function openThreads() {
  const { connection } = await applicationDatabase("memory");
  const threads = new ThreadManager(connection);
  const create = (title?: string, vaultId = "vault-1", agentId = "archivist") =>
    threads.create({ agentId, vaultId, ...(title !== undefined && { title }) });
  // The message id is made from the conversation's, so a second message in the same conversation
  // would get the same id.
  const say = (threadId: string) =>
    connection.run(
      "INSERT INTO agent_messages (id, thread_id, role, content, created_at) VALUES (?, ?, 'user', 'Hi', '')",
      `message of ${threadId}`,
      threadId,
    );
  return { connection, create, say, threads };
}

it("keeps conversations and changes what is known of them", async () => {
  const { create, threads } = await openThreads();
  const thread = await create();
  expect(thread).toMatchObject({ title: "", status: "active", scopeLock: null, metadata: {} });
  expect(thread.updatedAt).toBe(thread.createdAt);
  expect(await threads.get(thread.id)).toEqual(thread);

  await threads.updateTitle(thread.id, "Plans");
  await threads.archive(thread.id);
  await threads.updateMetadata(thread.id, { a: { y: 2 }, b: 3, c: null, gone: true });
  // Neither patch undoes the other, since each reads the stored metadata within its own write. The
  // function gets b as 3 and returns 4; an entry set to undefined vanishes when the metadata is
  // turned into JSON, while null is kept.
  await Promise.all([
    threads.updateMetadata(thread.id, { a: { x: 1 }, gone: undefined }),
    threads.updateMetadata(thread.id, ({ b }) => ({ b: Number(b) + 1 })),
  ]);
  expect(await threads.get(thread.id)).toMatchObject({
    title: "Plans",
    status: "archived",
    metadata: { a: { x: 1 }, b: 4, c: null },
  });

  await threads.updateMetadata("unknown", { a: 1 });
  await threads.updateTitle("unknown", "Plans");
  expect(await threads.get("unknown")).toBeNull();
});

it("lists the conversations of a vault page by page", async () => {
  const { create, threads } = await openThreads();
  for (const title of ["Monthly REPORT", "Yearly report", "Up 50%"]) await create(title);
  await create("Report of nobody", "");
  await create("Report of another agent", "vault-1", "clerk");
  const titles = async (...request: Parameters<ThreadManager["list"]>) =>
    (await threads.list(...request)).map(({ title }) => title);
  const reports = { search: "report", agentId: "archivist", sortBy: "title" } as const;

  // The search ignores case, and without a sortOrder the titles run from Z to A. The reports of
  // nobody and of the other agent are filtered out.
  expect(await titles("vault-1", reports)).toEqual(["Yearly report", "Monthly REPORT"]);
  // Ascending gives Monthly, then Yearly; skipping one and taking one leaves the second.
  expect(await titles("vault-1", { ...reports, sortOrder: "asc", limit: 1, offset: 1 })).toEqual([
    "Yearly report",
  ]);
  expect(await titles("vault-1", { search: "50%" })).toEqual(["Up 50%"]);
  expect(await titles("")).toEqual(["Report of nobody"]);
  expect(await threads.count("vault-1", { ...reports, status: "active" })).toBe(2);
});

it("lists what a vault shows in one go", async () => {
  const { create, threads } = await openThreads();
  const plans = await create("plans");
  const shared = await create("Notes", "", "clerk");
  await create("Elsewhere", "vault-2");
  // Shared conversations have an empty vault id, so the query accepts both that and vault-1, while
  // vault-2 stays out.
  const shown = { includesShared: true, sortBy: "title" } as const;
  const page = { ...shown, sortOrder: "asc", limit: 2 } as const;
  expect((await threads.list("vault-1", page)).map(({ id }) => id)).toEqual([shared.id, plans.id]);
  expect(await threads.count("vault-1", shown)).toBe(2);
});

it("empties a conversation, which keeps only a name that somebody gave it", async () => {
  const { connection, create, say, threads } = await openThreads();
  const named = await create("Plans");
  const asked = await create("Where is my secret diary?");
  // Both need a message: without one, forget takes the title for the one given at the start and
  // leaves it alone.
  for (const { id } of [named, asked]) say(id);
  await threads.updateMetadata(named.id, { workingMemory: "What was said", model: "small", isNamed: true });
  for (const { id } of [named, asked]) await threads.forget(id);
  // Returns before anything is noted, which is why two notes are expected below, not three.
  await threads.forget("unknown");
  expect(await threads.get(named.id)).toMatchObject({ title: "Plans", status: "archived" });
  expect((await threads.get(named.id))?.metadata).toEqual({ model: "small", isNamed: true });
  // The new name comes from the time of creation, not from that of clearing.
  expect((await threads.get(asked.id))?.title).toBe(nameNewThread(new Date(asked.createdAt)));
  expect(connection.all("SELECT thread_id FROM agent_messages")).toEqual([]);
  expect(listForgotten(connection)).toHaveLength(2);
});

it("forks conversations, also those that are gone", async () => {
  const { create, threads } = await openThreads();
  const { id } = await create("Plans");
  const fork = await threads.fork(id, { targetAgentId: "clerk", summaryPrompt: "Briefly" });
  expect(fork).toMatchObject({
    creatorAgentId: "clerk",
    vaultId: "vault-1",
    title: "Plans (fork)",
    metadata: { parentThreadId: id, summaryPrompt: "Briefly" },
  });
  // With no source to read, the vault falls back to the empty one and the title to the bare
  // suffix.
  const orphan = await threads.fork("unknown", { targetAgentId: "clerk" });
  expect(orphan).toMatchObject({ vaultId: "", title: "(fork)", metadata: { parentThreadId: "unknown" } });
});

it("branches off a conversation, which keeps all that was said", async () => {
  const { connection, threadId, say, messages, checkpoints } = await openConversation();
  const threads = new ThreadManager(connection);
  const parts = new MessagePartsStore(connection);
  // The list of children and their count stay with the source: the branch does not inherit them,
  // and the source goes on from one to two.
  await threads.updateMetadata(threadId, { _model: "small", childThreadIds: ["first"], branchCount: 1 });
  const said = await say(10, 10, 10, 10);
  const answered = said.map((message, index) =>
    index % 2 ? { ...message, executionId: `run ${index}` } : message,
  );
  await messages.append(threadId, answered);
  for (const executionId of ["run 1", "run 3"]) {
    await parts.writeParts(threadId, [
      { kind: "text", partId: "p::1", executionId, seq: 0, text: executionId },
    ]);
  }
  const { id } = await checkpoints.createPending({
    threadId,
    coveredMessages: said.slice(0, 2),
    generator: "g",
  });
  await checkpoints.markReady(id, { summary: "They met." });

  // The end itself is left out: cutting at index 2 copies the messages at 0 and 1, and with them
  // the parts of run 1 but not of run 3.
  const branch = await threads.branch(threadId, said[2]!);
  const copies = await messages.getMessages(branch!.id);
  expect(copies).toMatchObject([
    { role: "user", content: "Message 1", createdAt: said[0]!.createdAt },
    { role: "assistant", content: "Message 2" },
  ]);
  expect(await parts.getOrderedParts(branch!.id)).toMatchObject([
    { executionId: copies[1]!.executionId, partId: "p::1", text: "run 1" },
  ]);
  // The summary covers index 0 and 1, both before the cut, so it comes along, and its end now
  // points to the copied message.
  expect(await checkpoints.listReadyForHydration({ threadId: branch!.id })).toMatchObject([
    { summary: "They met.", coveredEndMessageId: copies[1]!.id },
  ]);
  expect(await threads.get(branch!.id)).toMatchObject({
    creatorAgentId: "archivist",
    status: "active",
    metadata: { _model: "small", parentThreadId: threadId },
  });
  expect(await threads.get(threadId)).toMatchObject({
    status: "archived",
    metadata: { childThreadIds: ["first", branch!.id], branchCount: 2 },
  });
  expect(await messages.getMessages(threadId)).toEqual(answered);
  expect(await threads.branch("unknown", said[2]!)).toBeNull();
});

it("deletes a conversation only after its messages, or with them", async () => {
  const { connection, create, say, threads } = await openThreads();
  const deleted = await create("One");
  const other = await create("Two");
  for (const { id } of [deleted, other]) {
    say(id);
    addRow(connection, "agent_runs", { run_id: id, thread_id: id, total_cost: 0.5 });
  }

  // The message still refers to the conversation, so the foreign key refuses. The run does not
  // hold it back, as the last deletion shows, where only the messages were removed first.
  await expect(threads.delete(other.id)).rejects.toThrow("FOREIGN KEY");
  await threads.deleteWithContent(deleted.id);
  expect(connection.all("SELECT thread_id FROM agent_messages")).toEqual([{ thread_id: other.id }]);
  expect(listForgotten(connection)).toMatchObject([{ threadId: deleted.id }]);
  // Runs outlive their conversation: two at 0.5 still add up to 1.
  expect(connection.get("SELECT sum(total_cost) AS cost FROM agent_runs")).toEqual({ cost: 1 });
  expect(await threads.get(deleted.id)).toBeNull();

  connection.run("DELETE FROM agent_messages");
  await threads.delete(other.id);
  expect(await threads.count("vault-1")).toBe(0);
});

it("knows who took part in a conversation", async () => {
  const { connection, threads } = await openThreads();
  const journal = new StepJournalStore(connection);
  // The runs go in out of order, starting at 2000, 1000 and 1500, so that the history has to sort
  // them by their start.
  for (const [runId, agentId, startedAt] of [
    ["late", "clerk", 2],
    ["early", "archivist", 1],
    ["middle", "archivist", 1.5],
  ] as const) {
    await journal.createRun({
      runId,
      agentId,
      startedAt: startedAt * 1000,
      threadId: "t",
      vaultId: "v",
      outcome: "completed",
      budgetConfig: {},
      totalSteps: 0,
      totalCost: 0,
    });
  }
  // The query gives each agent once, though archivist has two runs, but in no set order, hence the
  // sort.
  expect((await threads.getParticipantAgents("t")).sort()).toEqual(["archivist", "clerk"]);
  expect((await threads.getRunHistory("t")).map(({ runId }) => runId)).toEqual(["early", "middle", "late"]);
});
