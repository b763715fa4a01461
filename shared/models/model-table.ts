import type { ModelFileCapabilities, ModelInfo, ModelLifecycle, ProviderType } from "./model-info.ts";
import { MODEL_PRICING } from "./model-pricing.ts";

const DOCUMENT_TYPES = [
  "application/pdf",
  "text/plain",
  "text/markdown",
  "text/csv",
  "application/json",
  "application/vnd.openxmlformats-officedocument.wordprocessingml.document",
  "application/vnd.openxmlformats-officedocument.spreadsheetml.sheet",
  "application/vnd.openxmlformats-officedocument.presentationml.presentation",
];
const PICTURE_TYPES = ["image/jpeg", "image/png", "image/gif", "image/webp"];

/** For models that see no pictures. Documents reach them as text. */
export const TEXT_ONLY: ModelFileCapabilities = {
  imageInput: false,
  audioInput: false,
  documentInput: true,
  supportedMimeTypes: DOCUMENT_TYPES,
  maxFileSize: 25 * 1024 * 1024,
  maxFilesPerTurn: 10,
  maxAttachmentTokens: 24_000,
  delivery: "prompt",
  requiresEgressConsent: false,
};
/** For models on the user's computer, whose windows are small. */
export const LITTLE_TEXT: ModelFileCapabilities = { ...TEXT_ONLY, maxAttachmentTokens: 4_000 };
export const WITH_PICTURES: ModelFileCapabilities = {
  ...TEXT_ONLY,
  imageInput: true,
  supportedMimeTypes: [...PICTURE_TYPES, ...DOCUMENT_TYPES],
};

type Traits = Pick<ModelInfo, "priceTier"> & Partial<Pick<ModelInfo, "fileCapabilities" | "lifecycle">>;

/** Six times the price of the next one, which only models of its kind come near. */
const DEAREST_BY_FAR = "gpt-5.4-pro";
/** Some ids end with the day of their release. */
const PRO_MODEL = /-pro(?:-\d{4}-\d{2}-\d{2})?$/;

const LEGACY: { readonly lifecycle: ModelLifecycle } = { lifecycle: "legacy" };

/** The models on the internet that we know, by id. Those of one provider are offered in this order. */
export const MODEL_INFO: ReadonlyMap<string, ModelInfo> = new Map(
  [
    model("openai", "gpt-5.5", "GPT-5.5", 1_050_000, 128_000, { priceTier: "premium" }),
    model("openai", "gpt-5.4", "GPT-5.4", 1_050_000, 128_000, { priceTier: "standard" }),
    model("openai", "gpt-5.4-mini", "GPT-5.4 mini", 400_000, 128_000, { priceTier: "cheap" }),
    model("openai", "gpt-5.4-pro", "GPT-5.4 Pro", 1_050_000, 128_000, { priceTier: "premium" }),
    model("openai", "gpt-5.2", "GPT-5.2", 400_000, 128_000, { priceTier: "standard", ...LEGACY }),
    model("google", "gemini-3-pro-preview", "Gemini 3 Pro", 1_048_576, 65_536, { priceTier: "standard" }),
    model("google", "gemini-3-flash-preview", "Gemini 3 Flash", 1_048_576, 65_536, { priceTier: "cheap" }),
    model("google", "gemini-2.5-pro", "Gemini 2.5 Pro", 1_048_576, 65_536, {
      priceTier: "standard",
      ...LEGACY,
    }),
    model("google", "gemini-2.5-flash", "Gemini 2.5 Flash", 1_048_576, 65_536, {
      priceTier: "cheap",
      ...LEGACY,
    }),
    model("google", "gemini-2.5-flash-lite", "Gemini 2.5 Flash-Lite", 1_048_576, 65_536, {
      priceTier: "cheap",
      ...LEGACY,
    }),
    model("anthropic", "claude-sonnet-4-6", "Claude Sonnet 4.6", 200_000, 128_000, { priceTier: "standard" }),
    model("anthropic", "claude-opus-4-6", "Claude Opus 4.6", 200_000, 128_000, { priceTier: "premium" }),
    model("anthropic", "claude-haiku-4-5-20251001", "Claude Haiku 4.5", 200_000, 64_000, {
      priceTier: "cheap",
    }),
    model("xai", "grok-4", "Grok 4", 256_000, 64_000, { priceTier: "standard" }),
    model("xai", "grok-4.1-fast", "Grok 4.1 Fast", 2_000_000, 64_000, { priceTier: "cheap" }),
    model("xai", "grok-3", "Grok 3", 131_072, 32_768, {
      priceTier: "standard",
      fileCapabilities: TEXT_ONLY,
      ...LEGACY,
    }),
    model("xai", "grok-3-mini", "Grok 3 mini", 131_072, 32_768, {
      priceTier: "cheap",
      fileCapabilities: TEXT_ONLY,
      ...LEGACY,
    }),
  ].map((info) => [info.id, info]),
);

/** What is supposed of a model that its provider offers and the table doesn't know yet. */
export function supposeModelInfo(provider: ProviderType, id: string): ModelInfo {
  const supposed = model(provider, id, id, 128_000, 16_384, { priceTier: "standard" });
  const isPriced = MODEL_INFO.get(id)?.provider === provider;
  return isPriced ? supposed : { ...supposed, ...supposePrice(provider, id) };
}

/** That of the dearest known model of its maker: at no price at all, no limit on spending would ever be reached. */
function supposePrice(provider: ProviderType, id: string): Pick<ModelInfo, "inputCost" | "outputCost"> {
  const comparable = [...MODEL_INFO.values()].filter(
    (known) => known.provider === provider && (known.id !== DEAREST_BY_FAR || PRO_MODEL.test(id)),
  );
  return {
    inputCost: Math.max(0, ...comparable.map(({ inputCost }) => inputCost)),
    outputCost: Math.max(0, ...comparable.map(({ outputCost }) => outputCost)),
  };
}

function model(
  provider: ProviderType,
  id: string,
  displayName: string,
  contextWindow: number,
  maxOutput: number,
  traits: Traits,
): ModelInfo {
  const { prompt = 0, completion = 0 } = MODEL_PRICING[id] ?? {};
  return {
    id,
    provider,
    displayName,
    contextWindow,
    maxOutput,
    inputCost: perMillion(prompt),
    outputCost: perMillion(completion),
    capabilities: ["freeform", "structured", "tools"],
    fileCapabilities: WITH_PICTURES,
    reasoningTokens: id !== "grok-3",
    local: false,
    ...traits,
  };
}

// The prices come from these very numbers, and must read like them again.
function perMillion(pricePerToken: number): number {
  return Number((pricePerToken * 1e6).toPrecision(12));
}
