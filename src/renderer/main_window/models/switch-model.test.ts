/*
 * Checks that switching a hand-added model off and on again leads back to the very catalogue it
 * began with.
 */
import { expect, it } from "vitest";
import { switchModel } from "./switch-model.ts";

const LISTED = {
  key: "internal-cloud:gpt-6",
  runtime: "internal-cloud",
  providerModelId: "gpt-6",
  displayName: "GPT-6",
  source: "live",
  authenticated: true,
  recommended: false,
  executionTargetId: "openai:gpt-6",
  enabled: true,
} as const;

const OF_CODEX = {
  ...LISTED,
  key: "external-codex:gpt-6",
  runtime: "external-codex",
  executionTargetId: "codex-1",
} as const;

// The service lists "gpt-6" but the user added "openai/gpt-6", so both keys are switched off. For
// the program the two are equal, and the key is written once.
it.each([
  ["service", LISTED, "openai/gpt-6", ["internal-cloud:gpt-6", "internal-cloud:openai/gpt-6"]],
  ["program", OF_CODEX, "gpt-6", ["external-codex:gpt-6"]],
])("A model that was added by hand goes off and on again once its %s lists it", (_, model, id, keys) => {
  const customModels = [{ runtime: model.runtime, providerModelId: id }];
  const curation = { userEnabled: [], userDisabled: ["internal-cloud:gpt-5.4"], customModels };
  const off = switchModel({ models: [model], curation }, model, false);
  expect(off.curation.userDisabled).toEqual(["internal-cloud:gpt-5.4", ...keys]);
  // Being added by hand already turns the model on, so nothing goes into `userEnabled`.
  expect(switchModel(off, model, true)).toEqual({ models: [model], curation });
});
