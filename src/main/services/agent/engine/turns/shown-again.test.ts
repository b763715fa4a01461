/*
 * Runs whole conversations with a scripted model and then reads the stored parts, as someone does
 * who opens the conversation again. Each test sets services.reply, asks, and compares what
 * readShown gives, which leaves out tool results.
 */
import { expect, it, vi } from "vitest";
import { startChats } from "../chat/testing/start-chats.ts";

const MODEL = { modelId: "anthropic/claude-sonnet-4-6" };
const SEARCH = { name: "vault_search_lexical", input: { query: "heron" } };

/** What a conversation shows of its answers when it is opened again. */
async function readShown({ stores, threadId }: Awaited<ReturnType<typeof startChats>>) {
  const parts = await stores.messagePartsStore.getOrderedParts(threadId);
  const shown = parts.filter(({ kind }) => kind !== "tool_result");
  return shown.map((part) => [part.kind, "text" in part ? part.text : ""]);
}

it("shows again what the assistant thought, in its place", async () => {
  const chats = await startChats();
  const { ask, services } = chats;
  // The first request gets a tool call, so a second one follows with the tool's result and gets
  // the final words.
  services.reply = () =>
    services.requests.length > 1
      ? { reasoning: "There is none.", text: "I found no heron." }
      : { reasoning: "I have to search.", text: "One moment.", calls: [SEARCH] };
  await ask("Where is the heron?", MODEL);
  expect(await readShown(chats)).toEqual([
    ["reasoning", "I have to search."],
    ["text", "One moment."],
    ["tool_call", ""],
    ["reasoning", "There is none."],
    ["text", "I found no heron."],
  ]);
});

it("shows again what was said of an answer that the user has stopped", async () => {
  const chats = await startChats();
  const { ask, services, answers, messages, threadId } = chats;
  services.reply = () => ({ reasoning: "A long story.", text: ["Once ", "upon"], ending: "never" });
  const stop = new AbortController();
  const asking = ask("Tell me", MODEL, stop.signal);
  const executionId = "job:Tell me";
  // Stopping before both parts have arrived would leave less to keep than the test expects.
  await vi.waitFor(() => expect(answers.getParts(executionId)).toMatchObject([{}, { text: "Once upon" }]));
  // The live answer ends before the run is aborted, so its parts are written when it is no longer
  // under way.
  answers.end(executionId);
  stop.abort();
  await asking;
  expect(await readShown(chats)).toEqual([
    ["reasoning", "A long story."],
    ["text", "Once upon"],
  ]);
  expect(await messages.getMessages(threadId)).toMatchObject([{}, { content: "Once upon" }]);
});

it("shows again why an answer ended in the middle of the work", async () => {
  const chats = await startChats();
  const { ask, services, messages, threadId } = chats;
  services.reply = () => ({ calls: [SEARCH] });
  await ask("Where is the heron?", MODEL);
  const shown = await readShown(chats);
  // 25 steps with one tool call each, and one text with the reason: 25 + 1 = 26.
  expect(shown).toHaveLength(26);
  const reason = "I’ve stopped here, since an answer may take no more than 25 steps.";
  expect(shown.at(-1)).toEqual(["text", expect.stringContaining(reason)]);
  const [, answer] = await messages.getMessages(threadId);
  expect(answer).toMatchObject({
    id: "job:Where is the heron?:answer",
    content: expect.stringContaining(reason),
  });
  // The reason must also reach the model with the next question, not just the user.
  services.reply = () => ({ text: "I go on." });
  await ask("Go on", MODEL);
  expect(services.requests.at(-1)?.sent).toContain(reason);
});
