/*
 * Wraps the tool search of OpenAI's library, which may be missing, behind one adapter. A hosted
 * search is left to the provider, while any other strategy gets a client search whose calls are
 * answered here from the local catalog. Without the library's function both forms come back as
 * undefined, so callers must handle that.
 */
import { setImmediate as nextTurn } from "node:timers/promises";
import type { OpenAIProvider } from "@ai-sdk/openai";
import type { ToolSet } from "ai";
import { executeClientToolSearch } from "../catalog/execute-client-tool-search.ts";
import type { ToolCatalogEntry } from "../catalog/tool-catalog-entry.ts";
import type { ToolCatalogIndex } from "../catalog/tool-catalog-index.ts";
import type { ToolSearchStrategy } from "./decide-tool-search-strategy.ts";

interface SearchToolRequest {
  readonly strategy: ToolSearchStrategy;
  readonly catalog: ToolCatalogIndex;
  readonly deferredCatalog: readonly ToolCatalogEntry[];
  readonly localSearchLimit: number;
}

export interface OpenAIToolSearchAdapter {
  readonly sdkSurfaceAvailable: boolean;
  createToolSearchTool(request: SearchToolRequest): ToolSet[string] | undefined;
  deferredToolProviderOptions(): NonNullable<ToolSet[string]["providerOptions"]>;
}

/** The search for tools comes and goes with the library's versions. */
interface OpenAIModule {
  readonly tools?: Partial<Pick<OpenAIProvider["tools"], "toolSearch">>;
}

const SEARCH_INPUT = {
  type: "object",
  properties: {
    goal: { type: "string", description: "Goal or user need for selecting tools" },
    limit: { type: "number", description: "Maximum number of tools to load" },
  },
  required: ["goal"],
  additionalProperties: false,
};

export function createOpenAIToolSearchAdapter({ tools }: OpenAIModule): OpenAIToolSearchAdapter {
  const toolSearch = tools?.toolSearch;
  return {
    sdkSurfaceAvailable: toolSearch !== undefined,
    createToolSearchTool({ strategy, catalog, deferredCatalog, localSearchLimit: limit }) {
      // Carries no execute function, as the provider itself runs this search.
      if (strategy === "openai-hosted") return toolSearch?.() as ToolSet[string] | undefined;
      // Fixed when the tool is made and handed to each search as the actions it may return. A
      // changed deferred catalog needs a new tool.
      const allowedActionIds = deferredCatalog.map(({ actionId }) => actionId);
      const tool = toolSearch?.({
        execution: "client",
        description: "Search the local Kestrune tool catalog and return matching tool definitions.",
        parameters: SEARCH_INPUT,
      });
      if (!tool) return undefined;
      const execute = async (args: unknown) => {
        // Gives the event loop a turn, so that work already waiting can run before the search
        // begins.
        await nextTurn();
        return executeClientToolSearch(catalog, args, { limit, allowedActionIds });
      };
      // The library's tool is copied and not changed, with the local search as its execute
      // function.
      return { ...tool, execute } as ToolSet[string];
    },
    // Marks a tool as one whose definition OpenAI holds back from the model until a search loads
    // it.
    deferredToolProviderOptions: () => ({ openai: { deferLoading: true } }),
  };
}
