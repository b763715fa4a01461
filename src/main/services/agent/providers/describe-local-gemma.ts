import type { ModelInfo } from "../../../../../shared/models/model-info.ts";
import { toLocalServerModelInfo } from "../../local-models/server/to-local-server-model-info.ts";

const NAMES: Readonly<Record<string, string>> = {
  "gemma-4-26b-a4b-it": "Gemma 4 26B A4B",
  "gemma-4-31b-it": "Gemma 4 31B",
  "gemma-4-e4b-it": "Gemma 4 E4B",
  "gemma-4-e2b-it": "Gemma 4 E2B",
};

/** It runs under the same conditions as a model of a local server. */
export function describeLocalGemma(modelId: string): ModelInfo {
  return {
    ...toLocalServerModelInfo({ modelId, providerId: "local-gemma" }),
    provider: "local-gemma",
    displayName: NAMES[modelId] ?? modelId,
  };
}
