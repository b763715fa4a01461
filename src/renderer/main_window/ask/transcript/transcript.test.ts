import { expect, it, vi } from "vitest";
import type { HistoryMessage } from "../../../../../shared/agent/agent-threads.ts";
import { answerIdOf, questionIdOf } from "../../../../../shared/agent/turn-message-ids.ts";
import type { LiveAnswer } from "../live/live-answers.ts";

vi.stubGlobal("window", { kestrune: {} });
const { listTurns } = await import("./list-turns.ts");
const { Transcript } = await import("./transcript.ts");

const say = (id: string, role: HistoryMessage["role"], details = {}): HistoryMessage => ({
  id,
  threadId: "t",
  role,
  type: "text",
  content: id,
  timestamp: 1,
  ...details,
});

const answerTo = (executionId: string) => say(answerIdOf(executionId), "assistant", { executionId });

const live = (executionId: string, state: LiveAnswer["state"]): LiveAnswer => ({
  executionId,
  threadId: "t",
  prompt: executionId,
  askedAt: 2,
  state,
  parts: [],
});

it("shows a turn in the same place while it is written and once it is kept", () => {
  const former = [say("old", "user"), say("older answer", "assistant")];
  const idsOf = (messages: readonly HistoryMessage[], answers: readonly LiveAnswer[]) =>
    listTurns(messages, answers).map(({ id, answer }) => [id, answer !== undefined]);
  const answers = [live("run", "writing"), live("next", "waiting")];
  expect(idsOf(former, answers)).toEqual([
    ["old", true],
    ["run", false],
  ]);
  const question = say(questionIdOf("run"), "user");
  expect(idsOf([...former, question], answers)).toEqual([
    ["old", true],
    ["run", false],
  ]);
  const kept = [...former, question, answerTo("run")];
  expect(idsOf(kept, [live("run", "done"), live("next", "writing")])).toEqual([
    ["old", true],
    ["run", true],
    ["next", false],
  ]);
});

it("keeps what was read further up when the latest messages are read anew", async () => {
  const all = Array.from({ length: 9 }, (_, index) => say(`m${index}`, "user"));
  const transcript = new Transcript("t", async ({ before }) => {
    const end = before ? all.findIndex(({ id }) => id === before) : all.length;
    const messages = all.slice(Math.max(0, end - 3), end);
    return { messages, total: all.length, hasMore: end > 3 };
  });
  const shown = () => transcript.store.value.messages.map(({ id }) => id);
  await transcript.refresh();
  await Promise.all([transcript.readOlder(), transcript.readOlder()]);
  expect(shown()).toEqual(["m3", "m4", "m5", "m6", "m7", "m8"]);
  all.push(say("m9", "user"));
  await transcript.refresh();
  expect(shown()).toEqual(["m3", "m4", "m5", "m6", "m7", "m8", "m9"]);
  expect(await transcript.readWhole()).toEqual(all);
  await transcript.readOlder();
  expect(transcript.store.value).toMatchObject({ hasOlder: false });

  // More has come than one page holds: what is between is read on the way up.
  all.push(...Array.from({ length: 5 }, (_, index) => say(`n${index}`, "user")));
  await transcript.refresh();
  expect(shown()).toEqual(["n2", "n3", "n4"]);
  expect(transcript.store.value).toMatchObject({ hasOlder: true });
});

it("tells a conversation that could not be read from one that is gone", async () => {
  const page = { messages: [], total: 0, hasMore: false };
  const failing = vi.fn(async () => ({ ...page, hasFailed: true as const }));
  const transcript = new Transcript("t", failing);
  await transcript.refresh();
  expect(transcript.store.value).toMatchObject({ thread: undefined, error: expect.any(Error) });
  const gone = new Transcript("t", async () => page);
  await gone.refresh();
  expect(gone.store.value).toMatchObject({ thread: null });
});
