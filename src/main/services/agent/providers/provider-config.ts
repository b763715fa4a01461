import { z } from "zod";
import { ModelFileCapabilitiesSchema } from "../../../../../shared/models/model-file-capabilities.ts";
import {
  MODEL_CAPABILITIES,
  MODEL_LIFECYCLES,
  type ModelInfo,
  PROVIDER_TYPES,
  type ProviderType,
} from "../../../../../shared/models/model-info.ts";

const ModelInfoSchema: z.ZodType<ModelInfo> = z.object({
  id: z.string().min(1),
  provider: z.enum(PROVIDER_TYPES),
  displayName: z.string(),
  contextWindow: z.number(),
  maxOutput: z.number(),
  inputCost: z.number(),
  outputCost: z.number(),
  capabilities: z.array(z.enum(MODEL_CAPABILITIES)),
  fileCapabilities: ModelFileCapabilitiesSchema,
  priceTier: z.enum(["cheap", "standard", "premium"]),
  reasoningTokens: z.boolean(),
  local: z.boolean(),
  lifecycle: z.enum(MODEL_LIFECYCLES).optional(),
});

export const ProviderConfigSchema = z.object({
  id: z.string().min(1),
  type: z.string().min(1),
  apiKey: z.string().optional(),
  baseUrl: z.string().optional(),
  models: z.array(ModelInfoSchema).optional(),
});

export interface ProviderConfig {
  readonly id: string;
  readonly type: ProviderType;
  readonly apiKey?: string;
  /** Of a local server only. */
  readonly baseUrl?: string;
  readonly models?: readonly ModelInfo[];
}
