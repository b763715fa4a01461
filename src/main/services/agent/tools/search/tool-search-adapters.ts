/*
 * Loads a provider's library on demand and turns its tool search into an adapter. OpenAI's adapter
 * comes with a probe of the same library object, so both describe the same installed version.
 * Other providers get an empty object, which leaves every adapter undefined.
 */
import type { ToolSet } from "ai";
import { type OpenAISdkSupport, probeOpenAISdkSupport } from "../../credentials/probe-openai-sdk-support.ts";
import { createOpenAIToolSearchAdapter, type OpenAIToolSearchAdapter } from "./openai-tool-search-adapter.ts";

export interface AnthropicToolSearchAdapter {
  /** Not every model of theirs can search. */
  canSearch(modelId: string): boolean;
  createToolSearchTool(mode: "bm25" | "regex"): ToolSet[string];
}

/** The forms in which the providers' libraries offer a search for tools. */
export interface ToolSearchAdapters {
  readonly openai?: OpenAIToolSearchAdapter;
  readonly openaiSdkSupport?: OpenAISdkSupport;
  readonly anthropic?: AnthropicToolSearchAdapter;
}

/** Loads the library of this provider only. */
export async function loadToolSearchAdapters(provider: string): Promise<ToolSearchAdapters> {
  if (provider === "openai") {
    // Imported inside the branch, so runs with another provider don't load it here.
    const { openai } = await import("@ai-sdk/openai");
    return { openai: createOpenAIToolSearchAdapter(openai), openaiSdkSupport: probeOpenAISdkSupport(openai) };
  }
  if (provider !== "anthropic") return {};
  const { anthropic, anthropicModelCapabilities } = await import("@ai-sdk/anthropic");
  const { toolSearchBm25_20251119: searchByWords, toolSearchRegex_20251119: searchByPattern } =
    anthropic.tools;
  return {
    anthropic: {
      // A model that the library doesn't know gives undefined, and the strict comparison turns
      // that into false.
      canSearch: (modelId) =>
        anthropicModelCapabilities(modelId)?.endpoints.messages.capabilities.tools.toolSearch === true,
      createToolSearchTool: (mode) =>
        (mode === "regex" ? searchByPattern() : searchByWords()) as ToolSet[string],
    },
  };
}
