import { expect, it } from "vitest";
import { computeContextBudget } from "./compute-context-budget.ts";
import type { ContextBudgetInput } from "./context-budget.ts";
import { resolveExternalModelBudget } from "./resolve-external-model-budget.ts";

const MODEL = { id: "gpt-5.2", provider: "openai", contextWindow: 100_000, maxOutput: 10_000 };

function budget(details: Partial<ContextBudgetInput> = {}) {
  return computeContextBudget({ modelId: "gpt-5.2", providerId: null, model: MODEL, ...details });
}

it.each<[string, Partial<ContextBudgetInput>, object, readonly string[]]>([
  ["a known model", {}, { totalBudget: 100_000, outputReserve: 10_000, toolCatalogBudget: 0 }, []],
  [
    "an unknown model",
    { model: null },
    {},
    ["fallback-context-window", "fallback-max-output", "output-reserve-policy"],
  ],
  ["an agent with the same window", { agentContextWindow: 100_000 }, { totalBudget: 100_000 }, []],
  [
    "an agent with a smaller one",
    { agentContextWindow: 99_999 },
    { totalBudget: 99_999 },
    ["agent-context-window"],
  ],
  ["a short answer", { runNeeds: { requestedMaxOutputTokens: 200 } }, { outputReserve: 200 }, []],
  [
    "a model of many words",
    { model: { ...MODEL, maxOutput: 90_000 } },
    { outputReserve: 25_000 },
    ["output-reserve-policy"],
  ],
  ["few tools", { runNeeds: { toolCatalogTokens: 0 } }, { toolCatalogBudget: 1000 }, []],
  [
    "an agent with a short memory",
    { memoryConfig: { tokenLimit: 1000 } },
    { historyBudget: 800 },
    ["memory-token-limit"],
  ],
  [
    "instructions that are too long",
    { runNeeds: { systemPromptTokens: 200_000, toolCatalogTokens: 5 } },
    { systemPromptBudget: 90_000, currentUserMessageBudget: 0, toolCatalogBudget: 0, historyBudget: 0 },
    ["input-reserve-pressure"],
  ],
  ["a huge window", { model: { ...MODEL, contextWindow: 2e6 } }, { historyBudget: 128_000 }, ["history-cap"]],
])("shares out all of what a model can read: %s", (_case, details, expected, clampReasons) => {
  const { allocation, memoryBudget, provenance } = budget(details);
  expect(allocation).toMatchObject(expected);
  expect(allocation).toMatchObject(memoryBudget);
  expect(provenance.clampReasons).toEqual(clampReasons);
  const { totalBudget, inputBudget, outputReserve, ...sections } = allocation;
  expect(inputBudget + outputReserve).toBe(totalBudget);
  expect(Object.values(sections).reduce((sum, tokens) => sum + tokens, 0)).toBe(inputBudget);
  expect(Object.values(sections).every((tokens) => Number.isInteger(tokens) && tokens >= 0)).toBe(true);
});

it.each([
  [" GPT-5.5 ", { matchedModelId: "gpt-5.5", contextWindow: 1_050_000 }],
  ["claude-sonnet-4-5-20250929", { matchedModelId: "claude", contextWindow: 200_000 }],
  ["sonnet[1m]", { matchedModelId: "claude-1m", contextWindow: 1_000_000 }],
  ["gpt-5.1-codex-max", { matchedModelId: "gpt-5", contextWindow: 400_000 }],
  ["  ", { source: "unknown" }],
  [undefined, { source: "unknown" }],
])("knows how much the models of programs outside can read: %s", (modelId, expected) => {
  expect(resolveExternalModelBudget(modelId)).toMatchObject(expected);
});
