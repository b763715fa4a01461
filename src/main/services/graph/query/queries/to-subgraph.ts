import type { GraphEdge, GraphSubgraph } from "../graph-records.ts";
import type { GraphReader } from "./graph-reader.ts";

/** The edges with both ends of each, and the seed in any case. */
export function toSubgraph(
  graph: GraphReader,
  edges: GraphEdge[],
  { seed, truncated }: { readonly seed?: string; readonly truncated: boolean },
): GraphSubgraph {
  const ends = edges.flatMap(({ subjectId, objectId }) => [subjectId, objectId]);
  const nodes = graph.loadNodes(new Set(seed === undefined ? ends : [seed, ...ends]));
  return { nodes, edges, truncated };
}
