import { DEFAULT_PAGE_SIZE, type PatternQuestion } from "../graph-questions.ts";
import type { GraphSubgraph } from "../graph-records.ts";
import { OutOfTimeError } from "../time-limit.ts";
import type { GraphReader } from "./graph-reader.ts";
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
  const edges = graph.relationsFrom(startKind, step.direction, step.edgeKind, limit);
  const { found, truncated } = takeInTime(edges, limit);
  return toSubgraph(graph, found, { truncated });
}

function takeInTime<Row>(rows: Iterable<Row>, limit: number): { found: Row[]; truncated: boolean } {
  const found: Row[] = [];
  try {
    for (const row of rows) {
      found.push(row);
      if (found.length >= limit) return { found, truncated: true };
    }
    return { found, truncated: false };
  } catch (error) {
    if (error instanceof OutOfTimeError) return { found, truncated: true };
    throw error;
  }
}
