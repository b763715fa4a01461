/*
 * Checks which engine an action gets and which preference is read from stored settings. The first
 * table runs the decision with the real provider lookup and a stubbed credential check, covering
 * remote engines, plain local ones and fallbacks with their reasons. The second feeds missing or
 * malformed choices through a stubbed settings storage.
 */
import { expect, it } from "vitest";
import { decideAugmentationEngine, findCloudProvider, readEnginePreference } from "./engine-choice.ts";

const remote = (modelId: string) => ({ mode: "remote", modelId }) as const;

it.each([
  ["augment.summarize", remote("gpt-5.4"), { kind: "remote", entityVariant: "remote-openai-v1" }],
  ["augment.translate", remote("anthropic:newest"), { kind: "remote", providerKind: "anthropic" }],
  ["augment.summarize", remote("ollama-cloud:glm:cloud"), { kind: "remote", providerKind: "ollama-cloud" }],
  ["augment.ocr", remote("gpt-5.4"), { kind: "local" }],
  ["augment.summarize", { mode: "local" } as const, { kind: "local" }],
  [
    "augment.summarize",
    remote("llama"),
    { kind: "local", reason: 'Unknown provider for model "llama"; fell back to local.' },
  ],
  [
    "augment.summarize",
    remote("xai:grok"),
    { kind: "local", reason: "No valid xai credential found; fell back to local." },
  ],
])("%s with %j", (actionId, preference, expected) => {
  // Every id has a credential except those beginning with xai, which brings about the fallback in
  // the last row.
  const hasCredential = (modelId: string) => !modelId.startsWith("xai");
  // Only the fields that a row names are compared; further ones may be there.
  expect(decideAugmentationEngine(actionId, preference, findCloudProvider, hasCredential)).toMatchObject(
    expected,
  );
});

// The blank model id is trimmed to nothing and then fails the minimum length.
it.each([undefined, "remote", { mode: "remote" }, { mode: "remote", modelId: " " }, { mode: "cloud" }])(
  "stays on this computer where the user's choice is %j",
  async (choice) => {
    const settings = { preferences: { "augmentation-engine": choice } } as never;
    const preference = await readEnginePreference(
      () => ({ getUserSettings: async () => settings }),
      "user-1",
    );
    expect(preference).toEqual({ mode: "local" });
  },
);
