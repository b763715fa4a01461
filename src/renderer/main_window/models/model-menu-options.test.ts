/*
 * Checks the groups of the model menu, their order and the hint of each entry in one go, through
 * the real descriptions and prices. A change to the known prices of these models changes the
 * expected texts too.
 */
import { expect, it } from "vitest";
import {
  type CatalogModel,
  type CatalogRuntime,
  catalogKey,
} from "../../../../shared/models/catalog-model.ts";
import { modelMenuOptions } from "./model-menu-options.ts";

/**
 * Labels are the ids in capitals, which tells them apart from ids in the result. Without
 * `capabilities` the field is absent, and the hint then says nothing of abilities.
 */
const model = (
  runtime: CatalogRuntime,
  providerModelId: string,
  executionTargetId: string,
  capabilities?: CatalogModel["capabilities"],
): CatalogModel => ({
  runtime,
  providerModelId,
  executionTargetId,
  displayName: providerModelId.toUpperCase(),
  key: catalogKey(runtime, providerModelId),
  source: "live",
  authenticated: true,
  recommended: true,
  ...(capabilities && { capabilities }),
});

it("A menu of models says where each one runs, what it can do and what it costs", () => {
  const capabilities = {
    contextWindow: 1_050_000,
    maxOutput: 1,
    offers: [],
    imageInput: true,
    documentInput: true,
  };
  // Codex goes in first and comes out last, so the order can't stem from the input.
  const groups = modelMenuOptions([
    model("external-codex", "gpt-5.5", "codex-1"),
    model("internal-cloud", "gpt-5.5", "openai:gpt-5.5", capabilities),
    model("internal-cloud", "grok-9", "xai:grok-9"),
    model("internal-cloud", "gpt-5.4-mini", "openai:gpt-5.4-mini"),
    model("internal-local", "qwen/qwen3", "local-server:qwen/qwen3", { ...capabilities, imageInput: false }),
  ]);
  // 1,050,000 tokens are shortened to 1.1M. Codex has neither abilities nor a price per token,
  // hence its empty hint.
  expect(
    groups.map(({ place, options }) => [place.name, options.map(({ label, hint }) => `${label}: ${hint}`)]),
  ).toEqual([
    ["Model server on this computer", ["QWEN/QWEN3: Text only · 1.1M tokens at once"]],
    [
      "OpenAI",
      [
        "GPT-5.5: Sees pictures · 1.1M tokens at once · $5 in, $30 out, more beyond 272K tokens",
        "GPT-5.4-MINI: $0.75 in, $4.50 out",
      ],
    ],
    ["xAI", ["GROK-9: Price not known here"]],
    ["Codex", ["GPT-5.5: "]],
  ]);
});
