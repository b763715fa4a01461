import { simulateReadableStream, wrapLanguageModel } from "ai";
import { describe, expect, it, vi } from "vitest";
import type { ModelStreamPart, ProviderModel } from "../../../../local-models/language-model.ts";
import type { ModelCall } from "../../../events/run-moments.ts";
import { createModelCallTelemetryMiddleware } from "./create-model-call-telemetry-middleware.ts";
import { addUsage, normalizeModelUsage } from "./normalize-model-usage.ts";

const FINISH = {
  type: "finish",
  finishReason: { unified: "stop", raw: "end_turn" },
  usage: { inputTokens: { total: 9 }, outputTokens: { total: 5 } },
} as unknown as ModelStreamPart;
const ERROR: ModelStreamPart = { type: "error", error: new Error("Overloaded") };

function observe(answers: Partial<ProviderModel>) {
  const published: ModelCall[] = [];
  const integration = { publishModelCall: (call: ModelCall) => void published.push(call) };
  const middleware = createModelCallTelemetryMiddleware({ integration, getStepNumber: () => 3 });
  const model = { specificationVersion: "v4", provider: "acme", modelId: "m-1", ...answers } as ProviderModel;
  return { model: wrapLanguageModel({ model, middleware }), published };
}

describe("A request to a provider", () => {
  it.each<[string, ModelStreamPart[], object]>([
    [
      "ends well",
      [FINISH],
      { finishReason: "stop", usage: { inputTokens: 9, outputTokens: 5, totalTokens: 14 } },
    ],
    ["fails in the middle", [ERROR, FINISH], { finishReason: "error" }],
    ["just ends", [], {}],
  ])("is told once when its stream %s", async (_case, chunks, expected) => {
    const stream = simulateReadableStream({ chunks });
    const { model, published } = observe({ doStream: async () => ({ stream }) });
    const result = await model.doStream({ prompt: [] });
    const passedOn: ModelStreamPart[] = [];
    for await (const part of result.stream) passedOn.push(part);
    expect(passedOn).toEqual(chunks);
    const call = { stepNumber: 3, model: "m-1", provider: "acme", durationMs: expect.any(Number) };
    expect(published).toEqual([{ ...call, ...expected }]);
  });

  it("is told where it is refused, but not where no stream begins", async () => {
    const refuse = vi.fn().mockRejectedValue(new Error("Refused"));
    const { model, published } = observe({ doGenerate: refuse, doStream: refuse });
    await expect(model.doStream({ prompt: [] })).rejects.toThrow("Refused");
    expect(published).toEqual([]);
    await expect(model.doGenerate({ prompt: [] })).rejects.toThrow("Refused");
    expect(published).toMatchObject([{ finishReason: "error" }]);
  });
});

it("Tokens that a provider doesn't count are not counted as none", () => {
  const plain = normalizeModelUsage({ inputTokens: 2, outputTokens: undefined });
  expect(plain).toEqual({ promptTokens: 2, completionTokens: 0, totalTokens: 2 });
  expect(addUsage(plain, plain)).toEqual({ promptTokens: 4, completionTokens: 0, totalTokens: 4 });
  expect(addUsage(plain, { ...plain, reasoningTokens: 5 })).toMatchObject({ reasoningTokens: 5 });
});
