import type { ModelInfo } from "../../../../../shared/models/model-info.ts";
import { LOCAL_GEMMA_CONTEXT_TOKENS } from "../../local-models/gemma/local-gemma-task.ts";
import { toLocalServerModelInfo } from "../../local-models/server/to-local-server-model-info.ts";

const NAMES: Readonly<Record<string, string>> = {
  "gemma-4-26b-a4b-it": "Gemma 4 26B A4B",
  "gemma-4-31b-it": "Gemma 4 31B",
  "gemma-4-e4b-it": "Gemma 4 E4B",
  "gemma-4-e2b-it": "Gemma 4 E2B",
};

export function describeLocalGemma(modelId: string): ModelInfo {
  const contextWindow = LOCAL_GEMMA_CONTEXT_TOKENS;
  return {
    ...toLocalServerModelInfo({ modelId, providerId: "local-gemma", contextWindow }),
    provider: "local-gemma",
    displayName: NAMES[modelId] ?? modelId,
  };
}
