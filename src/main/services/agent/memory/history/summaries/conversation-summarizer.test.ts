/*
 * Checks the summarizer with a fake model: what is summed up and what stays verbatim, blank and
 * overlong answers, and conversations that need several prompts. It also covers when a checkpoint
 * summarizer is offered at all and how text is taken from message content.
 */
import { expect, it, vi } from "vitest";
import type { TextModel } from "../../../usage/write-text.ts";
import { buildSummaryCheckpointSummarizer } from "./build-summary-checkpoint-summarizer.ts";
import { ConversationSummarizer } from "./conversation-summarizer.ts";
import { messageContentToText } from "./message-content-to-text.ts";
import type { SummaryMessage } from "./summary-message.ts";

/**
 * The fake numbers its answers, and their completion tokens grow by 10 with each call at a
 * constant cost of 0.5. A result thus shows which answer was kept and how many were paid for.
 */
function createSummarizer() {
  let count = 0;
  const generate = vi.fn(async (_model: string, _system: string, _user: string, _options: object) => {
    count += 1;
    const usage = { promptTokens: 100, completionTokens: 10 * count, totalTokens: 110 };
    return { text: `Summary ${count}`, usage, costUsd: 0.5 };
  });
  const memoryReader = { getMessages: async () => [], getThread: async () => null };
  return { generate, summarizer: new ConversationSummarizer({ memoryReader, modelExecutor: { generate } }) };
}

/**
 * Roles alternate, beginning with the user, and times are one millisecond apart.
 */
const said = (...contents: readonly string[]): SummaryMessage[] =>
  contents.map((content, index) => ({
    id: `m${index}`,
    role: index % 2 === 0 ? "user" : "assistant",
    content,
    createdAt: new Date(index),
  }));

// Each row has the contents, the length of the tail, how many messages are summed up and what
// stays verbatim. Three messages with a tail of 2 leave one to sum up.
it.each([
  [[], 2, 0, []],
  [["Hi", "Hello"], 2, 0, ["Hi", "Hello"]],
  [["Hi", "Hello", "Bye"], 2, 1, ["Hello", "Bye"]],
  [["Hi", "Hello"], 0, 2, []],
])("sums up all of %j but the last %i", async (contents, verbatimTailCount, summarized, verbatim) => {
  const { generate, summarizer } = createSummarizer();
  const result = await summarizer.summarizeMessages(said(...contents), { verbatimTailCount });
  expect(result).toMatchObject({
    summary: summarized > 0 ? "Summary 1" : "",
    summarizedMessageCount: summarized,
    summaryTokenCount: 10 * Math.min(summarized, 1),
  });
  expect(result.verbatimMessages.map(({ content }) => content)).toEqual(verbatim);
  // The model is not asked at all when the tail holds everything.
  expect(generate).toHaveBeenCalledTimes(Math.min(summarized, 1));
});

it("fails rather than go on without what was said", async () => {
  const { generate, summarizer } = createSummarizer();
  const usage = { promptTokens: 100, completionTokens: 0, totalTokens: 100 };
  // A line break alone is blank once trimmed. The default tail of 2 leaves "Hi" to be summed up,
  // so the model is asked.
  generate.mockResolvedValueOnce({ text: "\n", usage, costUsd: 0 });
  await expect(summarizer.summarizeMessages(said("Hi", "Hello", "Bye"))).rejects.toThrow("gave no summary");
});

it("has a summary shortened that is far too long", async () => {
  const { generate, summarizer } = createSummarizer();
  const usage = { promptTokens: 100, completionTokens: 900, totalTokens: 1000 };
  // This answer bypasses the counting fake, so the one that shortens it is still "Summary 1" with
  // 10 tokens. Both calls are paid for, which makes a cost of 1.
  generate.mockResolvedValueOnce({ text: "They met. ".repeat(300), usage, costUsd: 0.5 });
  const options = { verbatimTailCount: 0, maxSummaryTokens: 200 };
  expect(await summarizer.summarizeMessages(said("Hi", "Hello"), options)).toMatchObject({
    summary: "Summary 1",
    summaryTokenCount: 10,
    summarizationCostUsd: 1,
    summarizedMessageCount: 2,
  });
  // The shortening prompt has to contain the long summary itself.
  expect(generate.mock.lastCall?.[2]).toContain("They met. They met.");
});

it.each([
  [30, false],
  [40, true],
])("is only there where there is room for more than a few words: %i tokens", (maxSummaryTokens, isThere) => {
  // The empty model is enough, as the summarizer is only built here and never run.
  const parts = { model: { handle: {}, info: {} } as TextModel, executor: { generate: vi.fn() } };
  expect(buildSummaryCheckpointSummarizer({ ...parts, maxSummaryTokens }) !== undefined).toBe(isThere);
});

it("reads a long conversation piece by piece, and loses none of it", async () => {
  const { generate, summarizer } = createSummarizer();
  const words = Array.from({ length: 4000 }, (_, index) => `word${index}`);
  // The second message holds 3990 of the words, so it has to be cut itself and not only parted
  // from its neighbours.
  const messages = said(words.slice(0, 10).join(" "), words.slice(10).join(" "), "The end");
  const options = { verbatimTailCount: 0, contextWindow: 8000, maxSummaryTokens: 500 };
  const result = await summarizer.summarizeMessages(messages, options);
  const prompts = generate.mock.calls.map(([, , prompt]) => prompt);
  expect(prompts.length).toBeGreaterThan(2);
  expect(result).toMatchObject({
    summary: `Summary ${prompts.length}`,
    summaryTokenCount: 10 * prompts.length,
    summarizationCostUsd: 0.5 * prompts.length,
  });
  // The last prompt carries the summary before it, which is how earlier pieces reach the final
  // text.
  expect(prompts.at(-1)).toContain(`Summary ${prompts.length - 1}`);
  expect(prompts.at(-1)).toContain("The end");
  // A cut inside "word" hides that one from the pattern, so fewer matches than words are allowed,
  // by less than one for each prompt.
  const read = prompts.join("").match(/word\d+/g) ?? [];
  // A word that is cut in two is read all the same.
  expect(read.length).toBeGreaterThan(words.length - prompts.length);
});

// Among the rules shown: text parts are joined without a separator, reasoning is left out, and
// text that is not a string is ignored.
it.each([
  ["Hi", "Hi"],
  [undefined, ""],
  [{ format: 2, parts: [{ text: "a" }, { type: "image" }, { text: "b" }] }, "ab"],
  [[{ type: "reasoning", text: "Hm" }, { type: "text", text: "a" }, "b"], "ab"],
  [{ content: "c" }, "c"],
  [{ text: 1, content: null }, ""],
])("reads the text of %j", (content, text) => {
  expect(messageContentToText(content)).toBe(text);
});
