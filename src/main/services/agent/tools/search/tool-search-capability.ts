import type { OpenAISdkSupport } from "../../credentials/probe-openai-sdk-support.ts";

export type ToolSearchMode = "bm25" | "regex" | "portable" | "hosted" | "client";

/** How a provider lets its models search for tools. */
export interface ToolSearchCapability {
  readonly provider: string;
  readonly supportsToolSearch: boolean;
  readonly toolSearchModes: readonly ToolSearchMode[];
  readonly requiresResponsesModel: boolean;
  /** Whether the library has the newer of OpenAI's two interfaces, and whether this run uses it. */
  readonly responsesModelPathAvailable?: boolean;
  readonly responsesModelPathActive?: boolean;
  /** Whether tools can be named to it that its model sees only when it has found them. */
  readonly supportsDeferredFunctionTools: boolean;
  readonly supportsNamespaces: boolean;
  readonly sdkSurfaceAvailable: boolean;
  readonly minimumModelPattern?: RegExp;
}

interface ModelInUse {
  readonly provider: string;
  readonly modelId: string;
  readonly openaiSdkSupport?: OpenAISdkSupport | undefined;
  readonly openaiResponsesModelActive?: boolean | undefined;
}

/** Whatever else OpenAI offers, newer models too, can refuse the whole call of a model that is to search. */
const SEARCHING_OPENAI_MODELS = /^gpt-5\.(?:4(?:-mini|-pro)?|5)(?:-\d{4}-\d{2}-\d{2})?$/;

const NO_OPENAI_SEARCH: OpenAISdkSupport = { responsesModelPathAvailable: true, toolSearchAvailable: false };

export function resolveToolSearchCapability(model: ModelInUse): ToolSearchCapability {
  const { provider } = model;
  if (provider === "anthropic") {
    return {
      provider,
      supportsToolSearch: true,
      toolSearchModes: ["bm25", "regex", "portable"],
      requiresResponsesModel: false,
      supportsDeferredFunctionTools: true,
      supportsNamespaces: false,
      sdkSurfaceAvailable: true,
      minimumModelPattern: /^claude-/,
    };
  }
  if (provider === "openai") return describeOpenAI(model);
  return {
    provider,
    supportsToolSearch: provider !== "unknown",
    toolSearchModes: ["portable"],
    requiresResponsesModel: false,
    supportsDeferredFunctionTools: false,
    supportsNamespaces: false,
    sdkSurfaceAvailable: false,
  };
}

function describeOpenAI({
  provider,
  modelId,
  openaiSdkSupport = NO_OPENAI_SEARCH,
  openaiResponsesModelActive = false,
}: ModelInUse): ToolSearchCapability {
  const { responsesModelPathAvailable, toolSearchAvailable } = openaiSdkSupport;
  const canSearch = toolSearchAvailable && SEARCHING_OPENAI_MODELS.test(modelId);
  return {
    provider,
    supportsToolSearch: canSearch,
    requiresResponsesModel: true,
    toolSearchModes: canSearch ? ["hosted", "client", "portable"] : ["portable"],
    responsesModelPathAvailable,
    responsesModelPathActive: openaiResponsesModelActive,
    supportsDeferredFunctionTools: canSearch,
    supportsNamespaces: canSearch,
    sdkSurfaceAvailable: toolSearchAvailable && responsesModelPathAvailable,
    minimumModelPattern: /^(?:gpt-|o\d)/,
  };
}
