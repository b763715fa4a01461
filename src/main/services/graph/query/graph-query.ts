import type {
  VaultQueryAnswer,
  VaultQueryName,
  VaultQueryRequest,
} from "../../data-grid/reader/vault-queries.ts";
import { readingScopeOf } from "../../reading-scope/reading-scope.ts";
import type { VaultQueryThreads } from "../../vault-query/vault-query-threads.ts";
import type {
  GraphQuestion,
  NeighborhoodQuestion,
  NodesFilter,
  PathQuestion,
  PatternQuestion,
} from "./graph-questions.ts";
import type { EdgeExplanation, GraphNode, GraphPath, GraphSubgraph } from "./graph-records.ts";
import { type GraphCaller, type RequestScope, resolveEffectiveScope } from "./resolve-effective-scope.ts";

interface Scoped {
  readonly scope?: RequestScope | undefined;
}

export interface GraphQueryParts {
  readonly vaultId: string;
  readonly threads: Pick<VaultQueryThreads, "read">;
  readonly maxTraversalRows?: number;
  readonly statementTimeoutMs?: number;
}

const NOTHING: GraphSubgraph = { nodes: [], edges: [], truncated: false };

/** Answers questions about the entity graph of one vault, each as far as its caller may know the vault. */
export class GraphQuery {
  /** Bounds the memory that a walk takes. */
  static readonly MAX_TRAVERSAL_ROWS = 250_000;
  static readonly STATEMENT_TIMEOUT_MS = 2000;

  readonly #parts: Required<GraphQueryParts>;

  constructor(parts: GraphQueryParts) {
    const { MAX_TRAVERSAL_ROWS: maxTraversalRows, STATEMENT_TIMEOUT_MS: statementTimeoutMs } = GraphQuery;
    this.#parts = { maxTraversalRows, statementTimeoutMs, ...parts };
  }

  async findNode(id: string, caller: GraphCaller): Promise<GraphNode | null> {
    const question = this.#toQuestion(caller);
    return question ? this.#read(caller, "graphNode", { ...question, id }) : null;
  }

  async findNodesByKind(
    kind: string,
    filter: NodesFilter | undefined,
    caller: GraphCaller,
    scope?: RequestScope,
  ): Promise<GraphNode[]> {
    const question = this.#toQuestion(caller, scope);
    return question ? this.#read(caller, "graphNodesByKind", { ...question, kind, filter }) : [];
  }

  async neighborhood(
    seed: string,
    { scope, ...options }: Omit<NeighborhoodQuestion, "seed"> & Scoped,
    caller: GraphCaller,
  ): Promise<GraphSubgraph> {
    const question = this.#toQuestion(caller, scope);
    return question ? this.#read(caller, "graphNeighborhood", { ...question, seed, ...options }) : NOTHING;
  }

  async traverse(
    { scope, ...pattern }: PatternQuestion & Scoped,
    caller: GraphCaller,
  ): Promise<GraphSubgraph> {
    const question = this.#toQuestion(caller, scope);
    return question ? this.#read(caller, "graphPattern", { ...question, ...pattern }) : NOTHING;
  }

  async shortestPath(
    from: string,
    to: string,
    { scope, maxHops }: Pick<PathQuestion, "maxHops"> & Scoped,
    caller: GraphCaller,
  ): Promise<GraphPath | null> {
    const question = this.#toQuestion(caller, scope);
    return question ? this.#read(caller, "graphPath", { ...question, from, to, maxHops }) : null;
  }

  async explainEdge(
    id: string,
    caller: GraphCaller,
    { scope }: Scoped = {},
  ): Promise<EdgeExplanation | null> {
    const question = this.#toQuestion(caller, scope);
    return question ? this.#read(caller, "graphEdge", { ...question, id }) : null;
  }

  /** Undefined where nothing is there for the caller. */
  #toQuestion(caller: GraphCaller, request?: RequestScope): GraphQuestion | undefined {
    const { vaultId, maxTraversalRows, statementTimeoutMs } = this.#parts;
    const scope = resolveEffectiveScope(caller, vaultId, request);
    if (scope !== "unrestricted" && scope.datastoreIds.length === 0) return undefined;
    return { scope, reader: readingScopeOf(caller, vaultId), maxTraversalRows, statementTimeoutMs };
  }

  #read<Name extends VaultQueryName>(
    { ctx }: GraphCaller,
    name: Name,
    request: VaultQueryRequest<Name>,
  ): Promise<VaultQueryAnswer<Name>> {
    return this.#parts.threads.read(ctx, this.#parts.vaultId, name, request);
  }
}
