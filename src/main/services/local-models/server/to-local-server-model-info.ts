import {
  type ModelCapability,
  type ModelInfo,
  OLLAMA_CLOUD,
} from "../../../../../shared/models/model-info.ts";
import { LITTLE_TEXT } from "../../../../../shared/models/model-table.ts";
import { getLargestPrompt } from "../../agent/budgets/largest-prompt.ts";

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

/** What the assistant's instructions, its most important tools, a short question and the answer of one tool take. */
const LEAST_PROMPT_TOKENS = 3300;
const FEWEST_ATTACHMENT_TOKENS = 200;

/** The same model, loaded with another context. */
export function withContext(model: ModelInfo, contextWindow: number): ModelInfo {
  const room = Math.max(getLargestPrompt({ contextWindow }) - LEAST_PROMPT_TOKENS, FEWEST_ATTACHMENT_TOKENS);
  const maxAttachmentTokens = Math.min(room, LITTLE_TEXT.maxAttachmentTokens);
  return { ...model, contextWindow, fileCapabilities: { ...model.fileCapabilities, maxAttachmentTokens } };
}

export function toLocalServerModelInfo({
  modelId,
  providerId,
  contextWindow = 8192,
  maxOutput = 4096,
  capabilities = CAPABILITIES,
  isInCloud = false,
}: LocalServerModelTraits): ModelInfo {
  const model: ModelInfo = {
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
  return withContext(model, contextWindow);
}
