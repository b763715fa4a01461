/*
 * Runs `writeText` against test services whose `reply` each test sets, and looks at the text or
 * error, the requests that arrived and the day's spend. `openWriter` joins providers, a fresh
 * spend and the given limits, with a recorder that does nothing. `services.requests` grows through
 * a whole test, so expected counts include the earlier calls.
 */
import { expect, it, vi } from "vitest";
import { DailySpendTracker } from "../budgets/daily-spend-tracker.ts";
import { createTestProviders } from "../testing/create-test-providers.ts";
import type { ModelReply } from "../testing/model-reply.ts";
import { ModelServices } from "../testing/model-services.ts";
import { ModelExpenses } from "./model-expenses.ts";
import { type WantedText, writeText } from "./write-text.ts";

/**
 * The 100,000 expected tokens decide what is set aside before a call and what is charged after a
 * stop.
 */
const WANTED = { instructions: "Be brief.", prompt: "How is Paris?", expectedTokens: 100_000 };

async function openWriter(services: ModelServices, limits = {}) {
  const providers = createTestProviders(services);
  await providers.ensureProvidersInitialized();
  const spend = new DailySpendTracker();
  // Costs still reach `spend`, since `ModelExpenses` adds them there before it calls
  // `recordUsage`.
  const expenses = new ModelExpenses({ recordUsage: async () => {} }, spend, () => limits);
  const write = (modelId: string, wanted: Partial<WantedText> = {}) => {
    const model = { handle: providers.getProvider(modelId), info: providers.getModelInfo(modelId)! };
    return writeText(model, { ...WANTED, ...wanted }, { expenses, actor: { type: "agent", id: "mira" } });
  };
  return { write, spend };
}

it("pays for what was written or stopped, and for nothing else", async () => {
  await using services = await ModelServices.start(() => ({ refusal: "rate-limit" }));
  const { write, spend } = await openWriter(services, { maxCostUsd: 10, dailyMaxUsd: 10 });
  await expect(write("gpt-5.5")).rejects.toThrow("OpenAI takes no more requests for the moment.");
  expect(spend.getDailyUsdSpent()).toBe(0);

  services.reply = () => ({ text: "Sunny.", usage: { input: 1000, output: 1000 } });
  const { text, costUsd, isCutOff } = await write("gpt-5.5");
  expect({ text, isCutOff }).toEqual({ text: "Sunny.", isCutOff: false });
  expect(spend.getDailyUsdSpent()).toBeCloseTo(costUsd, 9);

  const stop = new AbortController();
  // Never answers, so that only the abort can end the call.
  services.reply = () => new Promise(() => {});
  const stopped = write("gpt-5.5", { signal: stop.signal });
  // Waits until the call has been sent, as the third request after the refused and the answered
  // one. An earlier abort could end it before that.
  await vi.waitFor(() => expect(services.requests).toHaveLength(3));
  stop.abort();
  await expect(stopped).rejects.toMatchObject({ name: "AbortError" });
  // One `costUsd` is from the answered call. The stopped one is charged by its estimate, whose
  // 100,000 tokens outweigh the 1000 in and 1000 out of the answer.
  expect(spend.getDailyUsdSpent()).toBeGreaterThan(costUsd * 2);
});

it("sends nothing that could cost more than is allowed", async () => {
  await using services = await ModelServices.start();
  // The expected tokens cost more than a cent, so `begin` gives a stop reason before anything is
  // generated.
  const { write } = await openWriter(services, { maxCostUsd: 0.01 });
  await expect(write("gpt-5.5")).rejects.toThrow(
    "Nothing was sent, since an answer may cost no more than $0.01.",
  );
  expect(services.requests).toEqual([]);
});

it("asks a service again that is busy, and not one whose account is empty", async () => {
  await using services = await ModelServices.start(() => ({ refusal: "empty-account" }));
  const { write } = await openWriter(services);
  await expect(write("gpt-5.5", { maxRetries: 1 })).rejects.toThrow("has no credit left");
  // One retry was allowed, yet none was made.
  expect(services.requests).toHaveLength(1);
  // Request 1 met the empty account. Request 2 is refused for the moment, and request 3, the
  // single retry, gets the text after a short wait.
  services.reply = () =>
    services.requests.length > 2 ? { text: "Sunny." } : { refusal: "rate-limit", retryAfterSeconds: 0.01 };
  expect(await write("gpt-5.5", { maxRetries: 1 })).toMatchObject({ text: "Sunny." });
});

// The last service sends an error within its data instead of refusing, and the message quotes it.
// `toThrow` looks for a part of the message, so a sentence may be given without its end.
it.each<[string, ModelReply, string]>([
  ["claude-sonnet-4-6", { refusal: "wrong-key" }, "Your Anthropic API key is invalid or expired."],
  ["gemini-3-pro", { refusal: "empty-account" }, "The account at Google has no credit left"],
  [
    "qwen3-8b",
    { junk: 'data: {"error":"model runner has unexpectedly stopped"}\n\n' },
    "The local model server reported: “model runner has unexpectedly stopped”. Try again, or choose another model.",
  ],
])("says what to do when %s fails: %j", async (modelId, reply, sentence) => {
  await using services = await ModelServices.start(() => reply);
  const { write } = await openWriter(services);
  await expect(write(modelId)).rejects.toThrow(sentence);
});
