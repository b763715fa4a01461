import { MAX_HOPS, type PathQuestion } from "../graph-questions.ts";
import type { GraphPath } from "../graph-records.ts";
import type { GraphReader } from "./graph-reader.ts";
import { otherEnd } from "./other-end.ts";

/** One of the two searches that go towards each other. */
interface Search {
  /** From where each entity was reached; null for the first one. */
  readonly cameFrom: Map<string, string | null>;
  readonly outermost: readonly string[];
  /** About how many relations the next step has to look at. */
  readonly effort: number;
}

/**
 * Goes on at the end where there is less to look at: an entity with very many relations is then mostly reached, but not
 * passed through.
 */
export function findShortestPath(
  graph: GraphReader,
  { from, to, maxHops = MAX_HOPS }: PathQuestion,
): GraphPath | null {
  if (from === to) return graph.isVisible(from) ? toPath(graph, [from]) : null;
  let near = beginSearch(graph, from);
  let far = beginSearch(graph, to);
  for (let hop = 0; hop < Math.min(maxHops, MAX_HOPS); hop += 1) {
    if (near.effort > far.effort) [near, far] = [far, near];
    const step = advance(graph, near, far);
    if ("meeting" in step) {
      const path = [...trace(near, step.meeting).reverse(), ...trace(far, step.meeting).slice(1)];
      return toPath(graph, path[0] === from ? path : path.reverse());
    }
    if (step.outermost.length === 0) return null;
    near = { ...near, ...step, effort: estimateEffort(graph, step.outermost, far.effort) };
  }
  return null;
}

function beginSearch(graph: GraphReader, id: string): Search {
  return { cameFrom: new Map([[id, null]]), outermost: [id], effort: graph.countRelations(id) };
}

/** Ends where it comes upon the other search. */
function advance(
  graph: GraphReader,
  { cameFrom, outermost }: Search,
  other: Search,
): { readonly meeting: string } | Pick<Search, "outermost"> {
  const next: string[] = [];
  for (const entityId of outermost) {
    for (const edge of graph.relationsOf(entityId)) {
      const reached = otherEnd(edge, entityId);
      if (cameFrom.has(reached)) continue;
      const isMeeting = other.cameFrom.has(reached);
      if (!isMeeting && cameFrom.size + other.cameFrom.size >= graph.maxRows) continue;
      cameFrom.set(reached, entityId);
      if (isMeeting) return { meeting: reached };
      next.push(reached);
    }
  }
  return { outermost: next };
}

/** Counts no further than to see that it is more than enough. */
function estimateEffort(graph: GraphReader, outermost: readonly string[], enough: number): number {
  let effort = 0;
  for (const entityId of outermost) {
    effort += graph.countRelations(entityId);
    if (effort > enough) break;
  }
  return effort;
}

/** Back to where the search began. */
function trace({ cameFrom }: Search, meeting: string): string[] {
  const path: string[] = [];
  for (let id: string | null = meeting; id !== null; id = cameFrom.get(id)!) path.push(id);
  return path;
}

const toPath = (graph: GraphReader, ids: readonly string[]): GraphPath => ({
  nodes: graph.loadNodes(ids),
  edges: [],
});
