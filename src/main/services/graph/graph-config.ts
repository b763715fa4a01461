import { GraphQuery } from "./query/graph-query.ts";

export interface GraphConfig {
  readonly projection: { readonly enabled: boolean };
  readonly graphQuery: {
    /** How many rows an answer is made of at most, and how many entities a walk visits. */
    readonly maxTraversalRows: number;
    /** How long a question may take. */
    readonly statementTimeoutMs: number;
  };
}

export type GraphConfigOverrides = { readonly [Key in keyof GraphConfig]?: Partial<GraphConfig[Key]> };

export function createGraphConfig({ projection, graphQuery }: GraphConfigOverrides = {}): GraphConfig {
  return {
    projection: { enabled: projection?.enabled ?? false },
    graphQuery: {
      maxTraversalRows: graphQuery?.maxTraversalRows ?? GraphQuery.MAX_TRAVERSAL_ROWS,
      statementTimeoutMs: graphQuery?.statementTimeoutMs ?? GraphQuery.STATEMENT_TIMEOUT_MS,
    },
  };
}
