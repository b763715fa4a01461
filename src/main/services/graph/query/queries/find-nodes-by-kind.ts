import { DEFAULT_PAGE_SIZE, type NodesQuestion } from "../graph-questions.ts";
import type { GraphNode } from "../graph-records.ts";
import type { GraphReader } from "./graph-reader.ts";
import { takeInTime } from "./take-in-time.ts";

/** Those that were seen last come first. */
export function findNodesByKind(graph: GraphReader, { kind, filter = {} }: NodesQuestion): GraphNode[] {
  const { canonicalKey, label, limit = DEFAULT_PAGE_SIZE, offset = 0 } = filter;
  const conditions = ["entity_kind = @kind", "status <> 'deprecated'"];
  if (canonicalKey) conditions.push("canonical_key = @canonicalKey");
  if (label) conditions.push("canonical_label LIKE @label || '%'");
  const end = offset + Math.min(limit, graph.maxRows);
  const nodes = graph.nodesWhere({
    where: conditions.join(" AND "),
    values: { kind, ...(canonicalKey && { canonicalKey }), ...(label && { label }) },
    order: "ORDER BY last_seen_at DESC",
    enough: end,
  });
  return takeInTime(label ? withLabel(nodes) : nodes, end).found.slice(offset);
}

/** Who sees the key in place of a label must not find out how that begins. */
function* withLabel(nodes: Iterable<GraphNode>): Generator<GraphNode> {
  for (const node of nodes) if (node.label !== node.canonicalKey) yield node;
}
