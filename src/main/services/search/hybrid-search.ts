import { z } from "zod";
import { ClusterIndexEntrySchema } from "../../../../shared/search/cluster-index-entry.ts";
import type { ExecutionContext } from "../../database/context/execution-context.ts";
import type { FoundBlock } from "./hybrid/hybrid-search-queries.ts";

const SearchFiltersSchema = z
  .object({
    datastoreIds: z.array(z.int()).min(1).readonly(),
    /** When the blocks were made, in milliseconds since the epoch. */
    timeRange: z.object({ start: z.number(), end: z.number() }),
  })
  .partial();
export type HybridSearchFilters = z.output<typeof SearchFiltersSchema>;

export const HybridSearchRequestSchema = z.object({
  /** With or without its prefix. */
  vaultId: z.string().min(1),
  query: z.string().trim().min(1).max(10_000),
  /** How many results are wanted. */
  limit: z.int().min(1).max(200).default(20),
  /** 1 goes by meaning alone, 0 by words alone. */
  semanticWeight: z.number().min(0).max(1).default(0.5),
  filters: SearchFiltersSchema.optional(),
  /** What shows the answer: a newer search of the same view ends this one. */
  view: z.string().optional(),
});
export type HybridSearchRequest = z.output<typeof HybridSearchRequestSchema>;

const count = z.int().nonnegative();

export const HybridSearchResponseSchema = z.object({
  /** Blocks as the window shows them, the best first. */
  data: z.array(z.looseObject({})),
  meta: z.object({
    totalResults: count,
    ftsResultCount: count,
    vectorResultCount: count,
    candidatePool: count,
    searchDurationMs: z.number(),
    modelKey: z.string().nullable(),
    clusters: z.array(ClusterIndexEntrySchema).optional(),
    permissiveClusters: z.array(ClusterIndexEntrySchema).optional(),
    ambiguousMiddle: z.boolean().optional(),
    limitations: z.array(z.string()).optional(),
  }),
});
export interface HybridSearchResponse extends z.output<typeof HybridSearchResponseSchema> {
  data: FoundBlock[];
}

/** Finds blocks by words and by meaning at once. */
export interface HybridSearch {
  search(context: ExecutionContext, request: HybridSearchRequest): Promise<HybridSearchResponse>;
}
