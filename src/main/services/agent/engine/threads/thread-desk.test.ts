/*
 * Tests ThreadDesk and ThreadHistory against real stores in a test database, with only the
 * publisher mocked. The setup builds both on the same stores and summaries, so what the desk
 * creates or the stores take in directly can be read back through the history. The tests go
 * through creating and changing threads, listing and searching them, paging through messages, and
 * filling in sources and unfinished answers from what was recorded of the runs.
 */
import { beforeEach, expect, it, vi } from "vitest";
import { addRow } from "../../../../database/testing/add-row.ts";
import { applicationDatabase } from "../../../../database/testing/application-database.ts";
import { tempActorsDatabase } from "../../../../database/testing/temp-actors-database.ts";
import { buildCitationMap } from "../../../vault-query/citations/citation-map.ts";
import { DEFAULT_AGENT_ID } from "../../agents/agent-configuration.ts";
import { AgentStorage } from "../../agents/agent-storage.ts";
import { DEFAULT_SYSTEM_AGENT } from "../../agents/default-system-agent.ts";
import type { AgentMessage } from "../../memory/messages/agent-message.ts";
import type { EngineStores } from "../engine-stores.ts";
import { openEngineStores } from "../open-engine-stores.ts";
import { ThreadDesk } from "./thread-desk.ts";
import { ThreadHistory } from "./thread-history.ts";
import { ThreadSummaries } from "./thread-summaries.ts";

const VAULT = "vault-1";
const publish = vi.fn();
let stores: EngineStores;
let desk: ThreadDesk;
let history: ThreadHistory;

// Totals and title lists below are exact, so each test needs stores without threads from the one
// before. The mock lives outside this setup and has to be cleared by hand.
beforeEach(async () => {
  publish.mockClear();
  stores = openEngineStores((await applicationDatabase("memory")).connection);
  const storage = new AgentStorage(await tempActorsDatabase());
  await storage.ensureDefaultAgentExists(DEFAULT_SYSTEM_AGENT);
  const project = { vaultId: VAULT, projectId: 7 };
  // Gives a second agent with a name of its own, by which the list test sees that "Trip" is looked
  // up from the thread's agentId.
  await storage.insertProjectAgent({ ...project, id: "project:vault-1:7", name: "Trip" });
  const summaries = new ThreadSummaries({ ...stores, storage });
  desk = new ThreadDesk({ ...stores, summaries, publisher: { publish } });
  history = new ThreadHistory(stores, summaries);
});

/**
 * The index sets id, text and time together: message(3) is "m3", says "Message 3" and was created
 * at 1_000_003 ms. A higher index is therefore a later message.
 */
function message(index: number, details: Partial<AgentMessage> = {}): Omit<AgentMessage, "threadId"> {
  return {
    id: `m${index}`,
    role: "user",
    content: `Message ${index}`,
    stepIndex: 0,
    tokenCount: null,
    createdAt: new Date(1_000_000 + index).toISOString(),
    ...details,
  };
}

it("begins conversations and changes them", async () => {
  // The blanks around the vault's id must go: the last line of this test finds the thread under
  // the bare id.
  const thread = await desk.createThread({
    vaultId: ` ${VAULT} `,
    metadata: { _model: "small", pinned: true },
  });
  // The dot before AM or PM takes any one character, since the blank there may be an ordinary or a
  // narrow one, depending on the ICU data.
  expect(thread).toMatchObject({
    title: expect.stringMatching(/^Chat \w{3} \d+, \d\d:\d\d.[AP]M$/),
    messageCount: 0,
    status: "active",
    agentId: DEFAULT_AGENT_ID,
    agentName: DEFAULT_SYSTEM_AGENT.name,
    model: "small",
  });
  expect(publish).toHaveBeenCalledWith("agent:thread-updated", { threadId: thread.id, title: thread.title });
  // An id of blanks alone counts as missing.
  await expect(desk.createThread({ vaultId: " " })).rejects.toThrow("Thread creation requires a vaultId");

  // Each value tries another rule: an empty title keeps the old one, a null model takes the model
  // away, and metadata is merged into what is there.
  const changes = { title: "", model: null, metadata: { color: "red" }, status: "archived" } as const;
  const changed = await desk.updateThread({ threadId: thread.id, ...changes });
  expect(changed).toMatchObject({ title: thread.title, status: "archived" });
  // Compared in full, so this also shows that _model is gone, while pinned has outlived the merge.
  expect(changed.metadata).toEqual({ pinned: true, color: "red" });
  expect(changed).not.toHaveProperty("model");
  // The event carries the whole merged metadata, not just the part that was changed.
  expect(publish).toHaveBeenLastCalledWith("agent:thread-updated", {
    threadId: thread.id,
    title: thread.title,
    status: "archived",
    metadata: changed.metadata,
  });
  await expect(desk.updateThread({ threadId: "gone" })).rejects.toThrow("Thread gone not found");
  // A thread of another vault looks the same as one that doesn't exist: null, not an error.
  expect(await desk.getThread(thread.id, "vault-2")).toBeNull();
  expect(await desk.getThread(thread.id, VAULT)).toEqual(changed);
});

it("lists what a vault shows, each once and page by page", async () => {
  const create = (title: string, vaultId: string, agentId = DEFAULT_AGENT_ID) =>
    stores.threadManager.create({ title, vaultId, agentId });
  // Created out of order, so that only sorting by title can give A, B, C.
  await create("B", VAULT);
  await create("A", VAULT, "project:vault-1:7");
  // No agent has this id, yet the thread has to be listed like the others.
  await create("C", "", "deleted agent");
  await create("Elsewhere", "vault-2");
  const { id } = await create("Put away", VAULT);
  // Archived threads stay out of the list and its total until the isArchived filter asks for them.
  await stores.threadManager.archive(id);
  const list = (request: object, vaultId = VAULT) =>
    desk.listThreadsForVault({ vaultId, sortBy: "title", sortOrder: "asc", ...request });

  // The total counts all three that match, not the two on the page, and hasMore follows because
  // one is left.
  expect(await list({ limit: 2 })).toMatchObject({
    threads: [{ title: "A", agentName: "Trip" }, { title: "B" }],
    total: 3,
    hasMore: true,
    limit: 2,
  });
  // Skipping two of three leaves the last one, so nothing more is to come.
  expect(await list({ offset: 2 })).toMatchObject({ threads: [{ title: "C" }], hasMore: false });
  expect(await list({}, "")).toMatchObject({ threads: [{ title: "C" }], total: 1 });
  expect(await list({ filters: { isArchived: true } })).toMatchObject({ threads: [{ title: "Put away" }] });
  expect(await list({ filters: { agent: "project:vault-1:7" } })).toMatchObject({
    threads: [{ title: "A" }],
  });
  // A small "b" finds the title "B": case doesn't matter in the search.
  expect(await desk.listThreads({ vaultId: VAULT, search: "b" })).toMatchObject({
    threads: [{ title: "B" }],
  });
});

it("finds conversations by their titles and by what was said in them", async () => {
  const said = await stores.threadManager.create({ vaultId: VAULT, agentId: DEFAULT_AGENT_ID, title: "A" });
  await stores.threadManager.create({ vaultId: VAULT, agentId: DEFAULT_AGENT_ID, title: "Harbours" });
  const elsewhere = await stores.threadManager.create({ vaultId: "vault-2", agentId: DEFAULT_AGENT_ID });
  // Quotes are escaped in the stored JSON, and the percent sign is a wildcard for LIKE. Both are
  // here so that a search for them has to get past either trap.
  await stores.messageStore.append(said.id, [message(1, { content: 'The "old" harbour, 100% calm' })]);
  await stores.messageStore.append(elsewhere.id, [message(2, { content: "Another harbour" })]);
  const find = async (search: string) => {
    const page = await desk.listThreadsForVault({
      vaultId: VAULT,
      search,
      sortBy: "title",
      sortOrder: "asc",
    });
    return page.threads.map(({ title }) => title);
  };
  // "A" is found by its message and "Harbours" by its title, while the message in the other vault
  // adds nothing.
  expect(await find("harbour")).toEqual(["A", "Harbours"]);
  // Matches although the case differs, with the quotes and the percent sign taken as they are
  // written.
  expect(await find('"OLD" harbour, 100%')).toEqual(["A"]);
  // As a wildcard the underscore would match "old"; finding nothing shows that it stands for
  // itself.
  expect(await find("o_d")).toEqual([]);
});

it("shows the latest messages, then those before them", async () => {
  const { id: threadId } = await desk.createThread({ vaultId: VAULT });
  // Only this message names a run, and the part below names the same one, which is how the two are
  // brought together.
  const answer = message(4, { role: "assistant", executionId: "run 4" });
  await stores.messageStore.append(threadId, [message(1), message(2), message(3), answer]);
  const part = { kind: "text", partId: "p1", executionId: "run 4", seq: 0, text: "Hello" } as const;
  await stores.messagePartsStore.writeParts(threadId, [part]);
  // Two of four messages: the page holds the latest ones, m3 and m4, but shows them with the older
  // first.
  const latest = await history.getHistory({ threadId, limit: 2 });
  expect(latest).toMatchObject({
    messages: [
      { id: "m3", type: "text", content: "Message 3", timestamp: 1_000_003 },
      { id: "m4", parts: [part] },
    ],
    total: 4,
    hasMore: true,
    thread: { id: threadId, messageCount: 4 },
  });
  // A message without a run has no parts key at all, not an empty list.
  expect(latest.messages[0]).not.toHaveProperty("parts");
  // The message named by before isn't shown again, and the total remains that of the whole thread.
  expect(await history.getHistory({ threadId, limit: 2, before: "m3" })).toMatchObject({
    messages: [{ id: "m1" }, { id: "m2" }],
    total: 4,
    hasMore: false,
  });
  // An unknown id gives an empty last page instead of starting over with the latest messages.
  expect(await history.getHistory({ threadId, before: "gone" })).toMatchObject({
    messages: [],
    hasMore: false,
  });
});

it("shows the sources of answers that were once kept without them", async () => {
  const { id: threadId } = await desk.createThread({ vaultId: VAULT });
  // Every answer cites S1 and S9, but the map below is built from a single source, so S9 can't be
  // resolved.
  const cite = (index: number) =>
    message(index, { role: "assistant", executionId: `run ${index}`, content: "So [S1], and so [S9]." });
  await stores.messageStore.append(threadId, [cite(1), cite(2), cite(3)]);
  const citationMap = buildCitationMap([{ blockId: 12, title: "Plan" }]);
  // Makes three cases: run 1 has a step with a citation map, run 2 has a step without one, because
  // JSON.stringify leaves out undefined, and run 3 has no rows at all.
  for (const [run_id, promptProjection] of Object.entries({ "run 1": { citationMap }, "run 2": undefined })) {
    addRow(stores.connection, "agent_runs", { run_id, thread_id: threadId });
    addRow(stores.connection, "agent_steps", {
      run_id,
      model_response: JSON.stringify({ promptProjection }),
    });
  }
  const { messages } = await history.getHistory({ threadId });
  const known = { S1: { blockId: "12", title: "Plan" } };
  // S9 is simply missing from the first answer's sources. A recorded step without a map gives an
  // empty object, and a run that was never recorded gives undefined, so the two can be told apart.
  expect(messages.map(({ sources }) => sources)).toEqual([known, {}, undefined]);
});

it("shows what was done for questions whose answers were stopped before their first word", async () => {
  const { id: threadId } = await desk.createThread({ vaultId: VAULT });
  const attachments = [{ kind: "file", name: "plan.pdf", sizeBytes: 3 } as const];
  const question = { executionId: "run 1", attachments };
  // Both questions name a run and neither has an answer. Only run 1 gets a part below.
  await stores.messageStore.append(threadId, [message(1, question), message(2, { executionId: "run 2" })]);
  const step = { kind: "reasoning", partId: "p1", executionId: "run 1", seq: 0, text: "Hm" } as const;
  await stores.messagePartsStore.writeParts(threadId, [step]);
  const { messages } = await history.getHistory({ threadId });
  // The made-up answer takes its id from the run and stands right after its question, before m2.
  // Run 2 left no parts, so nothing is added for it.
  expect(messages).toMatchObject([
    { id: "m1", attachments },
    { id: "run 1:unfinished-answer", role: "assistant", content: "", parts: [step] },
    { id: "m2" },
  ]);
  // Without the table the parts can't be read. The history must then resolve with hasFailed and no
  // messages rather than reject.
  stores.connection.run("DROP TABLE agent_message_parts");
  expect(await history.getHistory({ threadId })).toMatchObject({ messages: [], hasFailed: true });
});
