/*
 * Turns each graph query into a function of a vault and a question. Each call gets a `GraphReader`
 * of its own, which carries the caller's scope and the time limit, so nothing is kept from one
 * question to the next.
 */
import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import type {
  GraphQuestion,
  NeighborhoodQuestion,
  NodesQuestion,
  PathQuestion,
  PatternQuestion,
} from "../graph-questions.ts";
import type { EdgeExplanation, GraphNode, GraphPath, GraphSubgraph } from "../graph-records.ts";
import { OutOfTimeError } from "../time-limit.ts";
import { findNeighborhood } from "./find-neighborhood.ts";
import { findNodesByKind } from "./find-nodes-by-kind.ts";
import { findShortestPath } from "./find-shortest-path.ts";
import { followPattern } from "./follow-pattern.ts";
import { GraphReader } from "./graph-reader.ts";

type IdQuestion = { readonly id: string };

/**
 * Differs from an empty neighborhood only by `truncated`, which tells the caller that there may be
 * more.
 */
const CUT_OFF: GraphSubgraph = { nodes: [], edges: [], truncated: true };

/** What the entity graph of a vault can be asked. Who runs out of time gets what the last column says. */
export const GRAPH_QUERIES = {
  graphNode: inTime<IdQuestion, GraphNode | null>((graph, { id }) => graph.findNode(id), null),
  graphNodesByKind: inTime<NodesQuestion, GraphNode[]>(findNodesByKind, []),
  graphNeighborhood: inTime<NeighborhoodQuestion, GraphSubgraph>(findNeighborhood, CUT_OFF),
  graphPattern: inTime<PatternQuestion, GraphSubgraph>(followPattern, CUT_OFF),
  graphPath: inTime<PathQuestion, GraphPath | null>(findShortestPath, null),
  graphEdge: inTime<IdQuestion, EdgeExplanation | null>((graph, { id }) => graph.explainEdge(id), null),
};

/**
 * `takeInTime` already keeps what was found before the time ran out. What arrives here was thrown
 * outside it, as in the search for a path, so there is nothing partial to give.
 */
function inTime<Question, Answer>(
  ask: (graph: GraphReader, question: Question) => Answer,
  answerWhenLate: Answer,
) {
  return (vault: QueryConnection, question: GraphQuestion & Question): Answer => {
    try {
      return ask(new GraphReader(vault, question), question);
    } catch (error) {
      // Other errors, such as a missing table, must go on to the caller and not pass for an empty
      // answer.
      if (error instanceof OutOfTimeError) return answerWhenLate;
      throw error;
    }
  };
}
