/*
 * Answers a pattern either with the entities of a kind or, given a step, with the relations that
 * leave or enter them.
 */
import { DEFAULT_PAGE_SIZE, type PatternQuestion } from "../graph-questions.ts";
import type { GraphSubgraph } from "../graph-records.ts";
import type { GraphReader } from "./graph-reader.ts";
import { takeInTime } from "./take-in-time.ts";
import { toSubgraph } from "./to-subgraph.ts";

/** The relations of one kind that begin at entities of one kind. Without steps, these entities. */
export function followPattern(
  graph: GraphReader,
  { startKind, steps: [step], maxResults = DEFAULT_PAGE_SIZE }: PatternQuestion,
): GraphSubgraph {
  const limit = Math.min(maxResults, graph.maxRows);
  if (!step) {
    const where = "entity_kind = @startKind AND status = 'active'";
    const nodes = graph.nodesWhere({ where, values: { startKind }, enough: limit });
    const { found, truncated } = takeInTime(nodes, limit);
    return { nodes: found, edges: [], truncated };
  }
  // The statement gets the same limit as `takeInTime`: SQLite then reads no further, and a full
  // result is still reported as truncated.
  const edges = graph.relationsFrom(startKind, step.direction, step.edgeKind, limit);
  const { found, truncated } = takeInTime(edges, limit);
  return toSubgraph(graph, found, { truncated });
}
