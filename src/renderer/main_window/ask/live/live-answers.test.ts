/*
 * Checks how LiveAnswers puts one answer together from chunks, tool steps, errors and lists that
 * overlap or come in an awkward order. Each test feeds it through begin, read or hear and then
 * looks at what the store holds for run-1. Where drawing matters, the test hands in its own frame
 * function, which keeps the scheduled drawing in `draw` instead of waiting for the screen. A chunk
 * that is heard changes the store only once that is called, or once a read or an end puts the
 * parts there, so the place of each draw() counts.
 */
import { expect, it } from "vitest";
import type { ActiveChat } from "../../../../../shared/agent/agent-threads.ts";
import { StreamRendererChannel } from "../../../../../shared/channels/stream.ts";
import { LiveAnswers } from "./live-answers.ts";

const EXECUTION = { executionId: "run-1", timestamp: 1 };

it("misses nothing of an answer that goes on while the window reads what there is of it", async () => {
  let draw = () => {};
  const answers = new LiveAnswers((show) => {
    draw = show;
  });
  // An offset is the number of characters before the token. "The heron" has 9, so " heron" at 3
  // repeats its end, while " fishes" at 9 goes on from it up to 16, where " today" follows.
  const write = (token: string, offset: number) =>
    answers.hear(StreamRendererChannel.AGENT_CHUNK, {
      ...EXECUTION,
      partId: "text-0",
      seq: 0,
      token,
      offset,
    });
  const readShown = () => {
    draw();
    return answers.store.value.get("run-1")?.parts.map((part) => "text" in part && part.text);
  };
  const chat: ActiveChat = {
    executionId: "run-1",
    threadId: "thread-1",
    status: "running",
    prompt: "Who?",
    createdAt: 1,
    parts: [{ kind: "text", executionId: "run-1", partId: "text-0", seq: 0, text: "The heron" }],
  };
  // run-1 is unknown until the list is taken, so both chunks are kept aside and heard again on top
  // of the listed text.
  await answers.read(async () => {
    // The first of them is told before the list is made, the second one after it.
    write(" heron", 3);
    write(" fishes", 9);
    return [chat];
  });
  expect(readShown()).toEqual(["The heron fishes"]);
  write(" today", 16);
  // The list still says "The heron", but an answer that is followed already keeps its own parts,
  // so the longer text has to survive.
  await answers.read(async () => [chat]);
  expect(readShown()).toEqual(["The heron fishes today"]);
});

it("says that an answer has failed, also right after its last words", () => {
  let draw = () => {};
  const answers = new LiveAnswers((show) => {
    draw = show;
  });
  answers.begin({ ...EXECUTION, threadId: "thread-1" });
  const { store } = answers;
  answers.hear(StreamRendererChannel.AGENT_CHUNK, { ...EXECUTION, partId: "text-0", seq: 0, token: "The" });
  // Drawing turns the answer from waiting to writing, the state that an error with willRetry then
  // leaves as it is.
  draw();
  answers.hear(StreamRendererChannel.AGENT_ERROR, {
    ...EXECUTION,
    error: { message: "Busy" },
    willRetry: true,
  });
  expect(store.value.get("run-1")).toMatchObject({ state: "writing", error: { message: "Busy" } });
  answers.hear(StreamRendererChannel.AGENT_CHUNK, { ...EXECUTION, partId: "text-0", seq: 0, token: "The" });
  // The chunk before this still waits for its frame. The final error has to take it out of there:
  // drawn afterwards, it would pass for a new attempt, set the answer back to writing and remove
  // the error.
  answers.hear(StreamRendererChannel.AGENT_ERROR, { ...EXECUTION, error: { message: "Lost" } });
  draw();
  expect(store.value.get("run-1")).toMatchObject({ state: "failed", error: { message: "Lost" } });
});

it("keeps the reason of a failure that came while the window read what is open", async () => {
  const answers = new LiveAnswers();
  const chat = { executionId: "run-1", threadId: "thread-1", status: "running" as const, prompt: "Who?" };
  const error = { message: "Too long" };
  answers.begin(chat);
  // The answer fails after the read has begun, yet the list calls it running. One that was open
  // when the read began and has ended since is not taken from the list.
  await answers.read(async () => {
    answers.hear(StreamRendererChannel.AGENT_ERROR, { ...EXECUTION, error });
    return [{ ...chat, createdAt: 1, parts: [] }];
  });
  // A followed answer that is missing from the list becomes done only if it is still open, so the
  // failed one keeps its state and its error.
  await answers.read(async () => []);
  expect(answers.store.value.get("run-1")).toMatchObject({ state: "failed", error });
});

it("knows that an answer is done whose second attempt ended before it was drawn", () => {
  let draw = () => {};
  const answers = new LiveAnswers((show) => {
    draw = show;
  });
  answers.begin({ ...EXECUTION, threadId: "thread-1" });
  answers.hear(StreamRendererChannel.AGENT_ERROR, { ...EXECUTION, error: { message: "Lost" } });
  answers.hear(StreamRendererChannel.AGENT_CHUNK, { ...EXECUTION, partId: "text-0", seq: 0, token: "The" });
  // The store still says failed, as the chunk wasn't drawn. Completion is accepted in that state
  // too and brings the undrawn part along.
  answers.hear(StreamRendererChannel.AGENT_COMPLETE, EXECUTION);
  // The frame that the chunk asked for runs after the end, and must not set the answer back to
  // writing.
  draw();
  expect(answers.store.value.get("run-1")).toMatchObject({ state: "done", parts: [{ text: "The" }] });
});

it("goes on waiting for another answer while a step is done that the user has allowed", async () => {
  let draw = () => {};
  const answers = new LiveAnswers((show) => {
    draw = show;
  });
  const waitsFor = { threadId: "thread-2", title: "A song" };
  const asked = { executionId: "run-1", threadId: "thread-1", prompt: "", createdAt: 1, parts: [], waitsFor };
  const read = (status: ActiveChat["status"]) => answers.read(async () => [{ ...asked, status }]);
  const step = { ...EXECUTION, toolCallId: "call-1", toolName: "memory.remember", result: {}, success: true };
  const hear = () => {
    answers.hear(StreamRendererChannel.AGENT_TOOL_RESULT, step);
    draw();
    return answers.store.value.get("run-1");
  };
  await read("running");
  // Running is shown as writing, and a part drawn in that state leaves waitsFor alone.
  expect(hear()).toMatchObject({ parts: [{ kind: "tool_result" }], waitsFor });
  // One that had yet to begin has begun.
  await read("pending");
  // Pending has made it waiting again. The first part drawn in that state counts as its beginning,
  // which clears waitsFor.
  expect(hear()).toMatchObject({ state: "writing", waitsFor: undefined });
});

it("puts the answer of an assistant outside together, also when it is read in the middle", async () => {
  const { EXTERNAL_AGENT_CHUNK, AGENT_TOOL_CALL, AGENT_TOOL_RESULT } = StreamRendererChannel;
  let draw = () => {};
  const answers = new LiveAnswers((show) => {
    draw = show;
  });
  const hear = (channel: string, step: object) => answers.hear(channel, { ...EXECUTION, ...step });
  const write = (token: string, seq: number, offset: number) =>
    hear(EXTERNAL_AGENT_CHUNK, { token, partId: `text-${seq}`, seq, offset });
  // "Let me look" has 11 characters: "look" at 7 ends there and adds nothing, "." at 11 is new.
  await answers.read(async () => {
    write("look", 0, 7);
    write(".", 0, 11);
    return [
      {
        executionId: "run-1",
        threadId: "thread-1",
        status: "running",
        prompt: "Who?",
        createdAt: 1,
        parts: [{ kind: "text", executionId: "run-1", partId: "text-0", seq: 0, text: "Let me look" }],
        outside: { runId: "task-1", providerKind: "codex" },
      },
    ];
  });
  // Neither step carries a seq, so each gets the number of parts there are: 1 for the call, 2 for
  // its result. The text after them therefore comes with 3.
  hear(AGENT_TOOL_CALL, { toolCallId: "call-1", toolName: "vault_search" });
  hear(AGENT_TOOL_RESULT, { toolCallId: "call-1", success: true });
  write("Found.", 3, 0);
  draw();
  const { state, outside, parts = [] } = answers.store.value.get("run-1") ?? {};
  expect([state, outside?.providerKind]).toEqual(["writing", "codex"]);
  expect(parts.map((part) => ("text" in part ? part.text : part.kind))).toEqual([
    "Let me look.",
    "tool_call",
    "tool_result",
    "Found.",
  ]);
});
