import type { ReadingScope } from "../../reading-scope/reading-scope.ts";
import type { EffectiveScope } from "./resolve-effective-scope.ts";

/** What every question to a graph comes with. */
export interface GraphQuestion {
  readonly scope: EffectiveScope;
  readonly reader: ReadingScope;
  /** How many rows a list holds at most, and how many entities a walk visits. */
  readonly maxTraversalRows: number;
  readonly statementTimeoutMs: number;
}

export interface NodesFilter {
  readonly canonicalKey?: string | undefined;
  /** How the label begins. */
  readonly label?: string | undefined;
  readonly limit?: number | undefined;
  readonly offset?: number | undefined;
}

export interface NodesQuestion {
  readonly kind: string;
  readonly filter?: NodesFilter | undefined;
}

export interface NeighborhoodQuestion {
  readonly seed: string;
  readonly maxHops: number;
  readonly limit?: number | undefined;
  readonly edgeKinds?: readonly string[] | undefined;
  /** Which kinds both ends of a returned edge may have. The walk passes through all of them. */
  readonly nodeKinds?: readonly string[] | undefined;
}

export interface PatternQuestion {
  readonly startKind: string;
  /** Only the first one counts. */
  readonly steps: readonly { readonly direction: "out" | "in"; readonly edgeKind: string }[];
  readonly maxResults?: number | undefined;
}

export interface PathQuestion {
  readonly from: string;
  readonly to: string;
  readonly maxHops?: number | undefined;
}

export const DEFAULT_PAGE_SIZE = 100;
/** How far any walk goes. */
export const MAX_HOPS = 6;
