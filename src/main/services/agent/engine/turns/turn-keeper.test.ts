/*
 * Checks what is left of a turn once it has been kept: question and answer, ordered parts,
 * journal, title and published events. Before each test a new TurnKeeper gets real stores on a
 * test database and a temporary vault, while the publisher and the live answers are mocks. For the
 * assistant, step and ended build the result of a run, keep hands it to persistChatResult, and the
 * stores are read back. The last group does the same with turns of an external runtime, which come
 * in as one input object.
 */
import { beforeEach, describe, expect, it, onTestFinished, vi } from "vitest";
import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import { applicationDatabase } from "../../../../database/testing/application-database.ts";
import { addRow, tempVault } from "../../../../database/vault/testing/temp-vault.ts";
import { buildCitationMap } from "../../../vault-query/citations/citation-map.ts";
import type { EngineStores } from "../engine-stores.ts";
import { openEngineStores } from "../open-engine-stores.ts";
import type { RunJournalStep, RunResult } from "../steps/run-result.ts";
import type { ExternalRuntimeTurnPersistenceInput } from "./external-runtime-turn.ts";
import { TurnKeeper } from "./turn-keeper.ts";

const VAULT = "vault-1";
const USAGE = { promptTokens: 3, completionTokens: 2, totalTokens: 5 };
const publish = vi.fn();
const getLatestParts = vi.fn();
let stores: EngineStores;
let vault: QueryConnection;
let keeper: TurnKeeper;
let threadId: string;

beforeEach(async () => {
  publish.mockClear();
  // The reset also drops a return value that an earlier test has set. With no live parts, the
  // parts that are written come from the journal steps.
  getLatestParts.mockReset().mockReturnValue([]);
  stores = openEngineStores((await applicationDatabase("memory")).connection);
  vault = tempVault();
  // The vault is looked up when it is asked for, so the keeper sees the one that belongs to the
  // current test.
  const database = { vault: () => vault } as never;
  keeper = new TurnKeeper({ stores, publisher: { publish }, answers: { getLatestParts }, database });
  threadId = (await stores.threadManager.create({ agentId: "ada", vaultId: VAULT, title: "New" })).id;
});

function step(
  stepNumber: number,
  text: string | null,
  details: Partial<RunJournalStep> = {},
): RunJournalStep {
  // The details come last and replace whole fields. A test that changes something within
  // modelResponse has to spread the rest of it itself.
  return {
    stepNumber,
    timestamp: "2026-01-02T03:04:05.000Z",
    approvals: {},
    toolResults: [],
    cost: 0,
    modelRequest: { model: "m", provider: "p", messageCount: 1, toolsAvailable: [], systemPromptHash: "" },
    modelResponse: { text, toolCalls: [], usage: USAGE, finishReason: "stop", latencyMs: 1 },
    commitStatus: "committed",
    ...details,
  };
}

type Said = RunResult["state"]["messages"][number]["content"];

/** A run that ended with these words of the assistant. */
function ended(content: Said, details: Partial<RunResult> = {}): RunResult {
  const answer = { role: "assistant", content } as RunResult["state"]["messages"][number];
  // Empty content adds no assistant message, so the user's message stays last and the answer's
  // text is empty. The default step takes its text from a plain string only; content in pieces
  // leaves it null.
  return {
    outcome: "completed",
    state: {
      resolvedTools: {},
      startedAt: Date.now() - 50,
      currentStep: 1,
      accumulatedCost: 0.5,
      toolCallCount: 2,
      consecutiveToolErrors: 0,
      repeatedToolCallCount: 0,
      approvalEscalationCount: 1,
      writeActionCount: 0,
      accumulatedUsage: USAGE,
      assembledSystem: "",
      messages: [{ role: "user", content: "Hello" }, ...(content ? [answer] : [])],
    },
    journalSteps: [step(1, typeof content === "string" ? content || null : null)],
    ...details,
  };
}

const keep = (executionId: string, prompt: string, result: RunResult) =>
  keeper.persistChatResult(executionId, "ada", threadId, VAULT, prompt, result);

const readMessages = async () =>
  (await stores.messageStore.getMessages(threadId)).map(({ role, content }) => [role, content]);
const readTitle = async () => (await stores.threadManager.get(threadId))?.title;

describe("a turn of the assistant", () => {
  it("is kept with its sources, its parts and its journal", async () => {
    const citationMap = buildCitationMap([{ blockId: 12, title: "Plan" }]);
    const { modelResponse, ...first } = step(1, null);
    // The sources come with the first step, the words that cite them with the second. The answer
    // must find them across steps.
    const steps = [{ ...first, modelResponse: { ...modelResponse, promptProjection: { citationMap } } }];
    // Block 12 is the source S1, so its mention is valid. Nothing has named block 13, so its
    // mention is the one that is counted as unvalidated.
    const text = "See [S1], {{block:12}} and {{block:13}}";
    await keep("job-1", "Where is it?", ended(text, { journalSteps: [...steps, step(2, text)] }));

    const [question, answer] = await stores.messageStore.getMessages(threadId);
    expect(question).toMatchObject({ role: "user", content: "Where is it?", stepIndex: 0 });
    expect(answer).toMatchObject({
      role: "assistant",
      content: text,
      stepIndex: 1,
      executionId: "job-1",
      promptProjection: { citationMap: { S1: { title: "Plan" } }, unvalidatedMentionCount: 1 },
    });
    const isValid = answer?.ir?.nodes.flatMap((node) => (node.kind === "inline" ? [node.validated] : []));
    // [S1] gives no inline node. The two values belong to the mentions of 12 and 13, in this
    // order.
    expect(isValid).toEqual([true, false]);
    expect(answer!.createdAt > question!.createdAt).toBe(true);
    expect(await stores.messagePartsStore.getOrderedParts(threadId)).toMatchObject([{ kind: "text", text }]);
    expect(await stores.stepJournalStore.getRunSnapshot("job-1")).toMatchObject({
      run: { agentId: "ada", outcome: "completed", totalSteps: 2, totalUsage: USAGE, totalCost: 0.5 },
      steps: [{ stepNumber: 1 }, { stepNumber: 2 }],
    });
    // The whole list is compared, so a further event or another order would fail. The new title is
    // told after the answer, since naming is the last stage of persistChatResult.
    expect(publish.mock.calls).toEqual([
      [
        "agent:stream-complete",
        { executionId: "job-1", content: text, finalText: text, ir: answer?.ir },
        "ada",
      ],
      ["agent:thread-updated", { threadId, title: "Where is it?" }],
    ]);
  });

  it("knows the entries from which its sources are, and what they are called", async () => {
    const datastore = addRow(vault, "datastore", { datasource: addRow(vault, "datasource", {}) });
    // A block without a container is an entry itself; the others name the entry in which they
    // stand.
    const add = (content: string, container: number | null, is_entry: number) =>
      addRow(vault, "block", { datastore, content, container, is_entry });
    const note = add("# Dentist", null, 1);
    const other = add("Dentist", null, 1);
    const first = add("Bring the card", note, 0);
    const second = add("Ask for Ada", other, 0);
    // Here the handles come from the text that the tools returned, such as [B3] for a block with
    // id 3, and not from a citation map.
    const toolResults = [first, second].map((id) => {
      return { toolCallId: `${id}`, toolName: "read", result: `[B${id}]`, error: null, durationMs: 1 };
    });
    const text = `The card [B${first}], Ada [B${second}]`;
    await keep("job-1", "What?", ended(text, { journalSteps: [step(1, text, { toolResults })] }));
    const [, answer] = await stores.messageStore.getMessages(threadId);
    // Both entries are called Dentist, one of them by a heading whose mark is dropped. Only
    // documentId tells them apart.
    expect(answer?.promptProjection?.citationMap).toMatchObject({
      [`B${first}`]: { documentId: note, title: "Dentist" },
      [`B${second}`]: { documentId: other, title: "Dentist" },
    });
  });

  it("leads to whatever entry a tool has called by its number, and to no other", async () => {
    // Names 5 as a block and 3 as a document. The 4 is a datastore, and the 8 stands within the
    // excerpt, which is just text, so neither may become valid.
    const hit = { handle: "S1", blockId: 5, documentId: 3, datastoreId: 4, excerpt: 'See "blockId":8' };
    const results = [
      { structuredContent: { results: [hit] } },
      { text: "Document rooted at B3.\n\n[B6]\nTicket 7" },
    ];
    const toolResults = results.map((result, index) => {
      return { toolCallId: `${index}`, toolName: "search", result, error: null, durationMs: 1 };
    });
    const text = `${[3, 4, 5, 6, 7, 8].map((id) => `{{block:${id}}}`).join(" ")} [B6, B7]`;
    await keep("job-1", "Where?", ended(text, { journalSteps: [step(1, text, { toolResults })] }));
    const [, answer] = await stores.messageStore.getMessages(threadId);
    const read = answer?.ir?.nodes.flatMap((node) =>
      node.kind === "inline" && node.validated ? node.id : [],
    );
    // 3 and 5 are named by the fields of the hit, and 6 by [B6] in the second result. "Ticket 7"
    // is a bare number and leads nowhere.
    expect(read).toEqual(["3", "5", "6"]);
    // Handles that share one pair of brackets are judged one by one: B6 gets a source, B7 doesn't.
    expect(answer?.promptProjection?.citationMap).toMatchObject({ B6: { blockId: "6" } });
    expect(answer?.promptProjection?.citationMap).not.toHaveProperty("B7");
  });

  it("leaves a conversation the name that somebody gave it meanwhile", async () => {
    await stores.threadManager.updateTitle(threadId, "Holidays");
    // It is this flag that protects the name. Without it the first answer would rename the
    // conversation after its question, whatever title it has.
    await stores.threadManager.updateMetadata(threadId, { isNamed: true });
    await keep("job-1", "Where is it?", ended("There."));
    expect(await readTitle()).toBe("Holidays");
  });

  it("comes behind what was said before, also when the clock is put back", async () => {
    await keep("job-2", "Where is it?", ended("There."));
    // The second turn now happens a minute before the first. Ordered by the clock alone, it would
    // come out on top.
    vi.useFakeTimers({ toFake: ["Date"], now: Date.now() - 60_000 });
    onTestFinished(() => void vi.useRealTimers());
    await keep("job-1", "And now?", ended("Gone."));
    const said = (await readMessages()).map(([, text]) => text);
    expect(said).toEqual(["Where is it?", "There.", "And now?", "Gone."]);
  });

  it("comes behind an answer that has just been given", async () => {
    const now = Date.now();
    vi.useFakeTimers({ toFake: ["Date"], now });
    onTestFinished(() => void vi.useRealTimers());
    await keep("job-2", "Where is it?", ended("There."));
    vi.setSystemTime(now + 1);
    const { messageStore } = stores;
    // Bound before the spy takes the method's place, so that the replacement can still do the real
    // read.
    const read = messageStore.getMessages.bind(messageStore);
    vi.spyOn(messageStore, "getMessages").mockImplementationOnce((...page) => {
      // Time moves on from now + 1 to now + 5 while the messages are being read. A time taken
      // before the read and one taken after it differ, and the new turn must still come behind the
      // old one whichever is used.
      vi.setSystemTime(now + 5);
      return read(...page);
    });
    await keep("job-1", "And now?", ended("Gone."));
    const said = (await readMessages()).map(([, text]) => text);
    expect(said).toEqual(["Where is it?", "There.", "And now?", "Gone."]);
  });

  it("is one turn, however often it is tried", async () => {
    // The place is kept for the end of the test, where the question must still stand exactly there
    // after all the attempts.
    const place = await keeper.persistQuestion({
      executionId: "job-1",
      agentId: "ada",
      threadId,
      vaultId: VAULT,
      prompt: "Hello",
    });
    const call = { toolCallId: "call-1", toolName: "search", args: {} };
    // Both steps have the text "Hel", yet the message holds it once, since its words come from the
    // last message of the run and not from the steps.
    const broken = step(1, "Hel");
    await keep(
      "job-1",
      "Hello",
      ended("Hel", {
        outcome: "failed_transient",
        error: new Error("Lost"),
        journalSteps: [
          { ...broken, modelResponse: { ...broken.modelResponse, toolCalls: [call] } },
          step(2, "Hel"),
        ],
      }),
    );
    expect(await readMessages()).toEqual([
      ["user", "Hello"],
      ["assistant", "Hel"],
    ]);
    // With an error the answer isn't finished, so it is stored but not announced, and hasAnswer
    // doesn't count it.
    expect(publish).not.toHaveBeenCalledWith("agent:stream-complete", expect.anything(), expect.anything());
    expect(await keeper.hasAnswer("job-1")).toBe(false);

    // An attempt that gets nowhere takes nothing away.
    await keep(
      "job-1",
      "Hello",
      ended("", { outcome: "failed_transient", error: new Error("No"), journalSteps: [] }),
    );
    expect(await readMessages()).toHaveLength(2);

    // One that has no words, but has done something.
    const { modelResponse, ...silent } = step(1, null);
    // The step's text is null, but its tool call is something to keep.
    const worked = { ...silent, modelResponse: { ...modelResponse, toolCalls: [call] } };
    await keep("job-1", "Hello", ended("", { outcome: "cancelled", journalSteps: [worked] }));
    expect(await readMessages()).toContainEqual(["assistant", "Hel"]);
    // The parts are now those of the latest attempt with any, while the message keeps the words
    // "Hel" of the earlier one. Messages and parts are replaced independently.
    expect(await stores.messagePartsStore.getOrderedParts(threadId)).toMatchObject([{ kind: "tool_call" }]);

    // The first pass replaces the unfinished answer by the finished one. The second repeats the
    // same write and must add no further message or part.
    for (let time = 1; time <= 2; time += 1) {
      await keep("job-1", "Hello", ended("Hello to you"));
      expect(await readMessages()).toEqual([
        ["user", "Hello"],
        ["assistant", "Hello to you"],
      ]);
    }
    expect((await stores.messageStore.getMessages(threadId))[0]).toMatchObject(place!);
    expect(await stores.messagePartsStore.getOrderedParts(threadId)).toMatchObject([
      { kind: "text", text: "Hello to you" },
    ]);
    expect(await keeper.hasAnswer("job-1")).toBe(true);
  });

  it("has every attempt in its journal, also those without words", async () => {
    const silent = { outcome: "failed_transient", error: new Error("Silence") } as const;
    await keep("job-1", "Hello", ended("", silent));
    await keep("job-1", "Hello", ended("", { ...silent, journalSteps: [step(1, null), step(2, null)] }));
    await keep("job-1", "Hello", ended("Hello to you"));
    // Three attempts with 3 + 2 tokens and a cost of 0.5 each make 9 + 6 = 15 tokens and 1.5.
    // Their 1, 2 and 1 steps are numbered on from 1 to 4, although each attempt starts again at 1.
    const totalUsage = { promptTokens: 9, completionTokens: 6, totalTokens: 15 };
    expect(await stores.stepJournalStore.getRunSnapshot("job-1")).toMatchObject({
      run: { outcome: "completed", totalSteps: 4, totalUsage, totalCost: 1.5 },
      steps: [1, 2, 3, 4].map((stepNumber) => ({ stepNumber })),
    });
  });

  it("keeps what was said before it was stopped, with the thoughts that the user has seen", async () => {
    const place = { executionId: "job-1" };
    // The steps from ended carry no reasoning, so the thought can reach the stored parts only
    // through getLatestParts.
    const seen = [
      { ...place, kind: "reasoning", partId: "1:0", seq: 0, text: "Hm." },
      { ...place, kind: "text", partId: "1:1", seq: 1, text: "Well," },
    ];
    getLatestParts.mockReturnValue(seen);
    await keep("job-1", "Hello", ended("Well,", { outcome: "cancelled" }));
    expect(await readMessages()).toContainEqual(["assistant", "Well,"]);
    expect(await stores.messagePartsStore.getOrderedParts(threadId)).toMatchObject(seen);

    // What was seen is not all of it.
    getLatestParts.mockReturnValue([{ ...seen[1], executionId: "job-2" }]);
    // The live part has just "Well,", while the journal step has "Well, well". The fuller record
    // is the one that is written.
    await keep("job-2", "Go on", ended("Well, well"));
    const parts = await stores.messagePartsStore.getOrderedParts(threadId, ["job-2"]);
    expect(parts).toMatchObject([{ text: "Well, well" }]);
  });

  it("also tells later why it ended too early", async () => {
    const closingWords = "\n\nI’ve stopped here.";
    // The step has only "Well". The closing words are in the last message and in a field of their
    // own, from which the parts have to be completed.
    const details = { outcome: "budget_exhausted", closingWords, journalSteps: [step(1, "Well")] } as const;
    await keep("job-1", "Hello", ended(`Well${closingWords}`, details));
    expect(await readMessages()).toContainEqual(["assistant", `Well${closingWords}`]);
    const parts = await stores.messagePartsStore.getOrderedParts(threadId);
    expect(parts).toMatchObject([{ text: `Well${closingWords}` }]);
    // Running out of budget without an error counts as finished, so the question isn't open for
    // another attempt.
    expect(await keeper.hasAnswer("job-1")).toBe(true);
  });

  it("joins what a model says in pieces", async () => {
    // A piece that isn't text adds an empty string, and nothing is put between the pieces: "One" +
    // "" + "two".
    const picture = { type: "file", data: "", mediaType: "image/png" } as const;
    await keep(
      "job-1",
      "Draw",
      ended([{ type: "text", text: "One" }, picture, { type: "text", text: "two" }]),
    );
    expect(await readMessages()).toContainEqual(["assistant", "Onetwo"]);
  });

  it.each(["forget", "deleteWithContent"] as const)("doesn't come back after %s", async (clear) => {
    // The question is there before the conversation is cleared, as it is when somebody clears it
    // during a run.
    await keeper.persistQuestion({
      executionId: "job-1",
      agentId: "ada",
      threadId,
      vaultId: VAULT,
      prompt: "Secret",
    });
    await stores.threadManager[clear](threadId);
    // persistChatResult sees that the conversation is gone and returns before its first write, so
    // messages, parts and journal all stay empty.
    await keep("job-1", "Secret", ended("A secret answer"));
    expect(await readMessages()).toEqual([]);
    expect(await stores.messagePartsStore.hasParts(threadId)).toBe(false);
    expect(await stores.stepJournalStore.getRun("job-1")).toBeNull();
  });

  it("is kept as far as it can be", async () => {
    // Leaves an unfinished answer, which the next attempt would normally replace.
    await keep("job-1", "Hello", ended("H", { outcome: "cancelled" }));
    vi.spyOn(stores.messageStore, "append").mockRejectedValue(new Error("Disk full"));
    vi.spyOn(stores.messagePartsStore, "writeParts").mockRejectedValue(new Error("Disk full"));
    await keep("job-1", "Hello", ended("Hi"));
    // The old words may go only once the new ones are stored. As the write fails, "H" has to stay.
    expect(await readMessages()).toContainEqual(["assistant", "H"]);
    // A failed stage doesn't hold up those behind it: the answer is still announced and the
    // journal still written.
    expect(publish).toHaveBeenCalledWith("agent:stream-complete", expect.anything(), "ada");
    expect(await stores.stepJournalStore.getRun("job-1")).not.toBeNull();
  });
});

it("names a conversation after the first question that got an answer", async () => {
  // One character too long for a title of 60: what is kept is 57 characters and three dots.
  const long = "x".repeat(61);
  // A question without an answer doesn't name the conversation, so the next one still can.
  await keep("job-1", "Nobody answers", ended("", { outcome: "failed_permanent", error: new Error("No") }));
  expect(await readTitle()).toBe("New");
  await keep("job-2", long, ended("Hi"));
  expect(await readTitle()).toBe(`${"x".repeat(57)}...`);
  // This is the second answer, so #nameThread returns early and the title stays.
  await keep("job-3", "Another", ended("Hi"));
  expect(await readTitle()).toBe(`${"x".repeat(57)}...`);
});

describe("a turn of a program outside", () => {
  // A finished turn that took 700 ms, with times in milliseconds near the start of the epoch, so
  // that they can't be mistaken for the current time.
  const turn = (details: Partial<ExternalRuntimeTurnPersistenceInput> = {}) =>
    ({
      runId: "run-1",
      executionId: "job-1",
      threadId,
      vaultId: VAULT,
      providerKind: "cli",
      externalRuntimeInstanceId: "mine",
      userPrompt: "Tidy up",
      assistantText: "Done",
      status: "completed",
      terminalReason: "completed",
      startedAt: 1_000_000,
      completedAt: 1_000_700,
      tools: [],
      approvals: [],
      warnings: [],
      errors: [],
      ...details,
    }) as ExternalRuntimeTurnPersistenceInput;

  it("is kept like one of the assistant", async () => {
    const shown = { citationMap: buildCitationMap([{ blockId: 12 }]) };
    // The sources of an external tool come in its privateMeta. This one makes [S1] in the answer a
    // known source.
    const tool = { toolCallId: "1", toolName: "b", status: "completed", success: true, privateMeta: shown };
    // The names come out sorted, without the empty one: a, b. Only an explicit success of false
    // gives an error; a tool that doesn't say how it went has null.
    const tools = [
      tool,
      { toolCallId: "2", toolName: "a", success: false },
      { toolCallId: "3", toolName: "" },
    ];
    const approvals = [{ approvalId: "a1", status: "approved" }];
    // The status is completed, but with an error and a failed tool on record the outcome is
    // completed_with_fallback.
    await keeper.persistExternalRuntimeTurn(
      turn({ model: "large", assistantText: "Done [S1]", tools, approvals, errors: [{}] }),
    );
    const [question, answer] = await stores.messageStore.getMessages(threadId);
    expect(question).toMatchObject({ content: "Tidy up", createdAt: new Date(1_000_000).toISOString() });
    expect(answer).toMatchObject({ executionId: "job-1", promptProjection: { citationMap: { S1: {} } } });
    expect(await stores.stepJournalStore.getRunSnapshot("job-1")).toMatchObject({
      run: {
        outcome: "completed_with_fallback",
        totalSteps: 1,
        budgetConfig: { executionTargetType: "external_runtime", model: "large", scopeLockHash: null },
      },
      steps: [
        {
          modelRequest: { toolsAvailable: ["a", "b"], provider: "cli", model: "large" },
          modelResponse: { text: "Done [S1]", latencyMs: 700 },
          toolResults: [{ error: null }, { error: "External tool failed" }, { error: null }],
          approvals: { a1: "approved" },
          commitStatus: "committed",
        },
      ],
    });
    const parts = await stores.messagePartsStore.getOrderedParts(threadId);
    // No ordered parts are passed in, so the tool calls among the parts are made from the list of
    // tools.
    expect(parts.map(({ kind }) => kind)).toContain("tool_call");
    const { title, metadata } = (await stores.threadManager.get(threadId))!;
    expect({ title, metadata }).toMatchObject({
      title: "Tidy up",
      metadata: { _model: "external:mine:large", lastExternalRunId: "run-1" },
    });
    // The input names no agent, so the answer is announced for system-default.
    expect(publish.mock.calls).toMatchObject([
      ["agent:stream-complete", { finalText: "Done [S1]", durationMs: 700 }, "system-default"],
      ["agent:thread-updated", { threadId, title: "Tidy up", model: "external:mine:large" }],
    ]);

    const chosenMeanwhile = { _model: "local-server/qwen3-8b" };
    await stores.threadManager.updateMetadata(threadId, chosenMeanwhile);
    // The turn brings its own model, "large", but the one set after the first turn has to stay in
    // the metadata.
    await keeper.persistExternalRuntimeTurn(turn({ executionId: "job-2", model: "large" }));
    expect((await stores.threadManager.get(threadId))!.metadata).toMatchObject(chosenMeanwhile);
  });

  it("doesn't come back to a conversation that was cleared meanwhile", async () => {
    const question = { executionId: "job-1", threadId, prompt: "Tidy up", askedAt: 1_000_000 };
    await keeper.persistExternalQuestion(question);
    // A conversation just created has no messages either, and turns are still written to it. An
    // empty conversation is therefore not by itself one that is gone.
    await stores.threadManager.forget(threadId);
    await keeper.persistExternalRuntimeTurn(turn());
    expect(await readMessages()).toEqual([]);
    expect(await stores.stepJournalStore.getRun("job-1")).toBeNull();
  });

  it("remembers what went with its question, and where that is kept", async () => {
    const file = { kind: "file", name: "list.txt" } as const;
    const readAttachments = async () =>
      (await stores.messageStore.getMessages(threadId)).flatMap(({ attachments = [] }) => attachments);
    // The turn has failed, yet its question is written with its attachments.
    await keeper.persistExternalRuntimeTurn(turn({ status: "failed", attachments: [file] }));
    expect(await readAttachments()).toEqual([file]);

    // The grant is known only when the question is first written. The finished turn brings the
    // same file without it and must not overwrite what is there.
    const kept = { ...file, grantId: "grant-1" };
    const question = { executionId: "job-2", threadId, prompt: "Again", askedAt: 2_000_000 };
    await keeper.persistExternalQuestion({ ...question, attachments: [kept] });
    await keeper.persistExternalRuntimeTurn(turn({ executionId: "job-2", attachments: [file] }));
    expect(await readAttachments()).toEqual([file, kept]);
  });

  // A cancelled status decides the outcome whatever the reason says. For a failed one the reason
  // decides: a timeout has its own outcome, a missing login is permanent, a runtime error is
  // transient.
  it.each([
    [{ status: "cancelled", terminalReason: "timed_out" }, "cancelled"],
    [{ status: "failed", terminalReason: "timed_out" }, "timed_out"],
    [{ status: "failed", terminalReason: "auth_required" }, "failed_permanent"],
    [{ status: "failed", terminalReason: "runtime_error" }, "failed_transient"],
  ] as const)("leaves no answer when it has none: %o", async (end, outcome) => {
    const part = { kind: "error", partId: "error-0", executionId: "job-1", seq: 0, message: "Lost" } as const;
    await keeper.persistExternalRuntimeTurn(turn({ ...end, assistantText: "", orderedParts: [part] }));
    expect(await readMessages()).toEqual([["user", "Tidy up"]]);
    // Unlike a question to the assistant, one to an external runtime names the conversation even
    // without an answer.
    expect(await readTitle()).toBe("Tidy up");
    expect(await stores.messagePartsStore.getOrderedParts(threadId)).toMatchObject([part]);
    // The journal still gets its one step, without text and marked as rolled back.
    expect(await stores.stepJournalStore.getRunSnapshot("job-1")).toMatchObject({
      run: { outcome },
      steps: [{ modelResponse: { text: null }, commitStatus: "rolled_back" }],
    });
  });

  it("stands right behind its question, finished or not, also when the clock is put back", async () => {
    await keeper.persistExternalRuntimeTurn(turn({ startedAt: Date.now() }));
    vi.useFakeTimers({ toFake: ["Date"], now: Date.now() - 3_600_000 });
    onTestFinished(() => void vi.useRealTimers());
    // By its own start time this turn is an hour older than the first one.
    const later = { executionId: "job-2", userPrompt: "And now?", startedAt: Date.now() };
    await keeper.persistExternalRuntimeTurn(turn({ ...later, assistantText: "Half", status: "cancelled" }));
    // Starts at the default 1_000_000, long before both others, and still has to come last: turns
    // stand in the order in which they are written.
    await keeper.persistExternalRuntimeTurn(turn({ executionId: "job-3", userPrompt: "Go on" }));
    const said = (await stores.messageStore.getMessages(threadId)).map(({ id, content }) => [id, content]);
    // An unfinished answer has an id of its own, which is how it differs from the one that
    // hasAnswer looks for. It keeps its place between its question and the next turn.
    expect(said).toEqual([
      ["job-1:question", "Tidy up"],
      ["job-1:answer", "Done"],
      ["job-2:question", "And now?"],
      ["job-2:unfinished-answer", "Half"],
      ["job-3:question", "Go on"],
      ["job-3:answer", "Done"],
    ]);
  });
});
