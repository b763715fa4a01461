/*
 * Describes the answers of the graph queries as zod schemas and infers the types from them, so
 * that a change to a schema changes its type as well.
 */
import { z } from "zod";

export const GraphNodeSchema = z.object({
  id: z.string(),
  kind: z.string(),
  label: z.string(),
  canonicalKey: z.string().nullable(),
});

export const GraphEdgeSchema = z.object({
  id: z.string(),
  kind: z.string(),
  subjectId: z.string(),
  objectId: z.string(),
  confidence: z.number(),
});

/**
 * An answer that exactly fills its limit also counts as truncated, because reading stops there
 * without looking for more.
 */
export const GraphSubgraphSchema = z.object({
  nodes: z.array(GraphNodeSchema),
  edges: z.array(GraphEdgeSchema),
  truncated: z.boolean(),
});

/**
 * There is no partial path: a search that fails or runs out of time answers null instead.
 */
export const GraphPathSchema = GraphSubgraphSchema.omit({ truncated: true });

export const EdgeExplanationSchema = z.object({
  edge: GraphEdgeSchema,
  evidenceBlockIds: z.array(z.int()),
  extractors: z.array(z.object({ extractorId: z.string(), extractorVersion: z.string() })),
});

export type GraphNode = z.infer<typeof GraphNodeSchema>;
export type GraphEdge = z.infer<typeof GraphEdgeSchema>;
export type GraphSubgraph = z.infer<typeof GraphSubgraphSchema>;
/** The nodes come in the order of the path. */
export type GraphPath = z.infer<typeof GraphPathSchema>;
export type EdgeExplanation = z.infer<typeof EdgeExplanationSchema>;
