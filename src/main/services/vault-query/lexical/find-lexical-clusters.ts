/*
 * Groups the scored hits of a lexical search into clusters. The blocks behind the hits are
 * fetched, the ancestors still needed are worked out from them and loaded, and findClusters gets
 * all of it with the caller's anchor policy. An ancestor load that fails costs the clusters and is
 * told as a limitation, while the search itself can still answer.
 */
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { ClusterRow } from "../../search/clusters/cluster-hit.ts";
import type { ClusterDetectionOptions } from "../../search/clusters/detect-clusters.ts";
import {
  ANCESTOR_PRELOAD_FAILED,
  type ClusterPassResult,
  findClusters,
  findNeededAncestors,
} from "../../search/clusters/run-cluster-pass.ts";
import { loadAncestorRows } from "../../search/hybrid/hybrid-search-queries.ts";
import { fetchBlocksById } from "../fetch-blocks-by-id.ts";

export interface LexicalClustersRequest {
  readonly hits: readonly { readonly id: number; readonly score: number }[];
  readonly anchorPolicy: NonNullable<ClusterDetectionOptions["anchorPolicy"]>;
}

export type LexicalClusters = Pick<ClusterPassResult, "clusters" | "ambiguousMiddle" | "limitations">;

const logger = OTelLoggerFactory.getLogger("kestrune.features.action-registry.actions.vault.search-lexical");

/** The documents to which what was found belongs. */
export function findLexicalClusters(
  db: QueryConnection,
  { hits, anchorPolicy }: LexicalClustersRequest,
): LexicalClusters {
  // Keyed by block id, so an id given twice is fetched once and keeps its last score.
  const scores = new Map(hits.map(({ id, score }) => [id, score]));
  const rows = fetchBlocksById(db.raw, [...scores.keys()]).map(({ block }) => block);
  const wanted = findNeededAncestors(rows);
  let ancestors: readonly ClusterRow[] = [];
  try {
    // Without needed ancestors the database isn't asked and the list stays empty. An error of
    // fetchBlocksById above lies outside this try and reaches the caller.
    if (wanted.size > 0) ancestors = loadAncestorRows(db, wanted);
  } catch (error) {
    logger.warn("vault.search.lexical ancestor preload failed", { error: messageOf(error) });
    return { clusters: [], ambiguousMiddle: false, limitations: [ANCESTOR_PRELOAD_FAILED] };
  }
  const { clusters, ambiguousMiddle, limitations } = findClusters({ rows, scores, ancestors, anchorPolicy });
  return { clusters, ambiguousMiddle, limitations };
}
