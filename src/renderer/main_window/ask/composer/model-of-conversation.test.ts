import { expect, it } from "vitest";
import type { AvailableCatalogModel } from "../../../../../shared/models/model-catalog-curation.ts";
import { chooseModel } from "./model-of-conversation.ts";

const toModel = (target: string): AvailableCatalogModel => ({
  key: target,
  runtime: "internal-cloud",
  providerModelId: target.split(":")[1]!,
  displayName: target,
  source: "live",
  authenticated: true,
  recommended: true,
  executionTargetId: target,
  enabled: true,
});
const OF_CODEX = {
  ...toModel("codex-1:gpt"),
  runtime: "external-codex",
  executionTargetId: "codex-1",
} as const;
const MODELS = [OF_CODEX, ...["anthropic:claude", "openai:gpt", "google:gemini"].map(toModel)];
const DEFAULT_AGENT = { kind: "default", model: "google/gemini" } as const;

it.each<[string, Partial<Parameters<typeof chooseModel>[1]>, string | undefined]>([
  [
    "what was chosen for the message",
    { modelKey: "openai:gpt", thread: { model: "anthropic/claude" } },
    "openai:gpt",
  ],
  ["the conversation’s own model", { thread: { model: "anthropic/claude" } }, "anthropic:claude"],
  ["the assistant outside that did before", { thread: { model: "external:codex-1:gpt" } }, "codex-1:gpt"],
  ["no assistant outside for a model of that name", { thread: { model: "gpt" } }, "openai:gpt"],
  ["nobody in place of a model that is gone", { thread: { model: "xai/grok" } }, undefined],
  ["the model of the agent", {}, "google:gemini"],
  ["the first that there is", { agent: { kind: "default", model: "gone" } }, "openai:gpt"],
])("has %s answer", (_, choice, key) => {
  const all = { modelKey: undefined, thread: undefined, agent: DEFAULT_AGENT, ...choice };
  expect(chooseModel(MODELS, all)?.key).toBe(key);
});
