/*
 * Walks outwards from a seed, one ring of entities per hop, and hands over each relation as soon
 * as it is read. The walk, the removal of repetitions and `takeInTime` are chained lazily, so
 * reaching the limit or the end of the time stops the reading itself. Nodes are loaded last, for
 * the edges that were kept.
 */
import { DEFAULT_PAGE_SIZE, MAX_HOPS, type NeighborhoodQuestion } from "../graph-questions.ts";
import type { GraphEdge, GraphSubgraph } from "../graph-records.ts";
import type { GraphReader } from "./graph-reader.ts";
import { otherEnd } from "./other-end.ts";
import { takeInTime } from "./take-in-time.ts";
import { toSubgraph } from "./to-subgraph.ts";

/** What is within so many steps of an entity, and how it is related to each other. */
export function findNeighborhood(graph: GraphReader, question: NeighborhoodQuestion): GraphSubgraph {
  const { seed, limit = DEFAULT_PAGE_SIZE } = question;
  if (!graph.isVisible(seed)) return { nodes: [], edges: [], truncated: false };
  const edges = withoutRepetition(walk(graph, question));
  const { found, truncated } = takeInTime(edges, Math.min(limit, graph.maxRows));
  return toSubgraph(graph, found, { seed, truncated });
}

/**
 * Has to come before the limit is applied, or an edge met from both of its ends would use up two
 * places.
 */
function* withoutRepetition(edges: Iterable<GraphEdge>): Generator<GraphEdge> {
  const known = new Set<string>();
  for (const edge of edges) {
    if (known.has(edge.id)) continue;
    known.add(edge.id);
    yield edge;
  }
}

/** Comes upon some edges twice. */
function* walk(
  graph: GraphReader,
  { seed, maxHops, edgeKinds, nodeKinds }: NeighborhoodQuestion,
): Generator<GraphEdge> {
  const isWanted = createKindFilter(graph, nodeKinds);
  const reached = new Set([seed]);
  let outermost = [seed];
  for (let hop = 0; hop < Math.min(maxHops, MAX_HOPS); hop += 1) {
    const next: string[] = [];
    for (const entityId of outermost) {
      for (const edge of graph.relationsOf(entityId, edgeKinds)) {
        const other = otherEnd(edge, entityId);
        if (!reached.has(other)) {
          // Once the cap is reached, edges to new entities are dropped, but those between known
          // ones still come.
          if (reached.size >= graph.maxRows) continue;
          reached.add(other);
          next.push(other);
        }
        // The kinds of nodes decide only what is shown: the walk goes on through entities of other
        // kinds.
        if (isWanted(edge)) yield edge;
      }
    }
    outermost = next;
  }
  // The last ring was reached but not gone out from. With one hop from Ann to Bob and Cleo, only
  // this finds a relation between Bob and Cleo.
  yield* graph.relationsAmong(outermost, { edgeKinds, nodeKinds });
}

/**
 * Both ends must be of a wanted kind, the seed included. Kinds are remembered by id, as the same
 * entities turn up in many edges.
 */
function createKindFilter(
  graph: GraphReader,
  nodeKinds: readonly string[] | undefined,
): (edge: GraphEdge) => boolean {
  if (!nodeKinds?.length) return () => true;
  const known = new Map<string, boolean>();
  const isOfKind = (id: string) => {
    const isWanted = known.get(id) ?? nodeKinds.includes(graph.findKind(id) ?? "");
    known.set(id, isWanted);
    return isWanted;
  };
  return ({ subjectId, objectId }) => isOfKind(subjectId) && isOfKind(objectId);
}
