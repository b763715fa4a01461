/*
 * Answers a search with the tools that fit it, as function definitions that a model can call.
 * readSearch first decides whether the arguments hold a search at all. rankToolCatalog then picks
 * the actions, and the same index supplies the description and input schema of each. Of the
 * diagnostics, only counts are passed on, save for the ids of tools held back because they change
 * something.
 */
import { z } from "zod";
import { isRecord } from "../../../../../../shared/values.ts";
import type { ToolInputSchema } from "../describe-tool-input.ts";
import { rankToolCatalog } from "./rank-tool-catalog.ts";
import type { ToolCatalogIndex } from "./tool-catalog-index.ts";

/**
 * Blanks are trimmed before the length is checked, so a goal made of blanks alone is refused.
 */
const SearchSchema = z.object({ goal: z.string().trim().min(1), limit: z.number().optional() });

interface FoundTool {
  readonly type: "function";
  readonly name: string;
  readonly description: string;
  readonly parameters: ToolInputSchema;
}

export interface ClientToolSearchResult {
  readonly tools: readonly FoundTool[];
  readonly diagnostics: {
    /** Found, but not what somebody wants who changes nothing. */
    readonly mutationIntentDemoted: readonly string[];
    readonly skippedCount: number;
    readonly unavailableCount: number;
  };
}

/** Answers a model that searches for tools itself. Input that says nothing finds nothing: the model may try again. */
export function executeClientToolSearch(
  index: ToolCatalogIndex,
  args: unknown,
  { limit, allowedActionIds }: { readonly limit: number; readonly allowedActionIds?: readonly string[] },
): ClientToolSearchResult {
  const search = readSearch(args);
  if (!search) {
    return { tools: [], diagnostics: { mutationIntentDemoted: [], skippedCount: 0, unavailableCount: 0 } };
  }
  // The caller's limit is a ceiling that the model can only lower: with 8 allowed, asking for 3
  // gives at most 3, and asking for 50 at most 8.
  const { matches, diagnostics } = rankToolCatalog(index, search.goal, {
    limit: Math.min(search.limit ?? limit, limit),
    allowedActionIds,
  });
  const found = matches
    .map(({ actionId }) => index.getByActionId(actionId))
    .filter((entry) => entry !== undefined);
  const demoted = diagnostics.skipped.filter(({ reason }) => reason === "mutation-intent-mismatch");
  return {
    tools: found.map(({ providerName, description, inputSchema }) => ({
      type: "function",
      name: providerName,
      description,
      parameters: inputSchema,
    })),
    diagnostics: {
      mutationIntentDemoted: demoted.map(({ actionId }) => actionId),
      skippedCount: diagnostics.skipped.length,
      unavailableCount: diagnostics.unavailable.length,
    },
  };
}

function readSearch(args: unknown): z.infer<typeof SearchSchema> | undefined {
  if (!isRecord(args)) return undefined;
  // The provider's library wraps what the model has written.
  if (isRecord(args.arguments)) return readSearch(args.arguments);
  // `query` stands in where `goal` is missing, and a `limit` of null counts as none. `safeParse`
  // doesn't throw on a misfit but leaves `data` undefined, which the caller answers with an empty
  // list.
  return SearchSchema.safeParse({ goal: args.goal ?? args.query, limit: args.limit ?? undefined }).data;
}
