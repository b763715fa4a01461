import type { PlacedHit } from "../../../../../shared/vault-query/vault-query-envelope.ts";
import type { FtsMatches } from "../../../database/queries/find-fts-matches.ts";

export interface BridgeSearchHit extends FtsMatches, PlacedHit {
  readonly uri: string;
  readonly snippet: string;
  /** The larger, the better the match. */
  readonly score: number;
  /** 0 where the snippet comes from the block's content, 1 for the text of its properties. */
  readonly snippetColumn: 0 | 1;
}

export interface BridgeSearchAnswer {
  readonly results: readonly BridgeSearchHit[];
  readonly nextCursor?: string;
  /** How the query had to be changed. */
  readonly _normalizations?: readonly string[];
}

export interface BridgeProject {
  readonly _id: number;
  readonly guid: string;
  readonly name: string;
  readonly description: string | null;
  readonly status: string;
  readonly ctime: number;
  readonly mtime: number;
  readonly vaultId: string;
}
