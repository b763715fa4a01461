/*
 * Checks that a model missing at first is found once the server lists it. The same providers are
 * asked twice, before and after the list is filled.
 */
import { expect, it } from "vitest";
import { createTestProviders } from "../testing/create-test-providers.ts";
import { ModelServices } from "../testing/model-services.ts";
import { requireNamedModel } from "./prepare-run-model.ts";

// The provider stands in the model's id, beside it or nowhere; the last row names a cloud model.
it.each([
  ["local-server/qwen3-8b", undefined],
  ["qwen3-8b", "local-server"],
  ["qwen3-8b", undefined],
  ["ollama-cloud/glm-4.6:cloud", undefined],
])(
  "A run that wants %s of %s finds the server that was started since the last look",
  async (modelId, providerId) => {
    await using services = await ModelServices.start();
    services.localModels = [];
    const providers = createTestProviders(services, { keys: {} });
    const wanted = { modelId, providerId };
    await expect(requireNamedModel(providers, wanted)).rejects.toThrow("can’t be reached");
    // `providers` isn't made anew, so the second call passes only if the server is asked again.
    services.localModels = [{ id: "qwen3-8b" }, { id: "glm-4.6:cloud" }];
    await requireNamedModel(providers, wanted);
  },
);
