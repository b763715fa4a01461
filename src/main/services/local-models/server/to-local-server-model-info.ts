import {
  type ModelCapability,
  type ModelInfo,
  OLLAMA_CLOUD,
} from "../../../../../shared/models/model-info.ts";
import { LITTLE_TEXT } from "../../../../../shared/models/model-table.ts";

export interface LocalServerModelTraits {
  readonly modelId: string;
  readonly providerId: string;
  /** In tokens, as is `maxOutput`. */
  readonly contextWindow?: number | undefined;
  readonly maxOutput?: number | undefined;
  readonly capabilities?: readonly ModelCapability[] | undefined;
  /** Whether the server passes on what the model gets. */
  readonly isInCloud?: boolean | undefined;
}

const CAPABILITIES: readonly ModelCapability[] = ["freeform", "structured", "tools"];

export function toLocalServerModelInfo({
  modelId,
  providerId,
  contextWindow = 8192,
  maxOutput = 4096,
  capabilities = CAPABILITIES,
  isInCloud = false,
}: LocalServerModelTraits): ModelInfo {
  return {
    id: modelId,
    provider: isInCloud ? OLLAMA_CLOUD : "local-server",
    displayName: isInCloud ? modelId : `${modelId} (${providerId})`,
    contextWindow,
    maxOutput,
    inputCost: 0,
    outputCost: 0,
    capabilities: [...capabilities],
    fileCapabilities: LITTLE_TEXT,
    priceTier: "cheap",
    reasoningTokens: false,
    local: !isInCloud,
  };
}
