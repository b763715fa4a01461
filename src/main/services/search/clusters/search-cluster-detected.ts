/*
 * Reports how the results of a search were grouped. The outcome is first turned into a payload,
 * then checked against the schema, and only what passes is handed to the given publish function. A
 * rejected payload or a throwing publisher ends in a warning that names the vault. The query
 * enters the payload only as a hash, and its schema takes no further key beside that.
 */
import { hash } from "node:crypto";
import { z } from "zod";
import { ACTION_SURFACES } from "../../../../../shared/actions/action-capabilities.ts";
import {
  type ClusterIndexEntry,
  SearchClusterAnchorSelectionSchema,
} from "../../../../../shared/search/cluster-index-entry.ts";
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { messageOf } from "../../../libs/message-of.ts";

/**
 * Shared by all the numbers of things below, so a negative or fractional one rejects the whole
 * payload.
 */
const count = z.int().nonnegative();

export const SearchClusterSurfaceSchema = z.enum(["search-modal", ...ACTION_SURFACES]);
export const SearchClusterPrimitiveSchema = z.enum(["hybrid", "fts"]);
export const SearchClusterGroupBySchema = z.enum(["nearest-titled-ancestor", "root", "none"]);
/** What was searched for is nobody's business. */
export const SearchClusterQuerySchema = z.strictObject({ hash: z.string().regex(/^[0-9a-f]{64}$/) });
export const SearchClusterOutcomeSchema = z.enum(["clustered", "ambiguous-middle", "flat", "disabled"]);
export const SearchClusterSignalsSchema = z.object({
  anchorMatch: z.boolean(),
  density: z.boolean(),
  descendantCount: count,
});

/** Whether the results of a search were grouped, and how. */
export const SearchClusterDetectedPayloadSchema = z.object({
  vaultId: z.string().min(1),
  surface: SearchClusterSurfaceSchema,
  primitive: SearchClusterPrimitiveSchema,
  groupBy: SearchClusterGroupBySchema.optional(),
  actionInvocationId: z.string().optional(),
  agentTurnId: z.string().optional(),
  query: SearchClusterQuerySchema,
  clustering: z.object({
    attempted: z.boolean(),
    outcome: SearchClusterOutcomeSchema,
    clusterCount: count,
    flatBlockCount: count,
    signals: SearchClusterSignalsSchema,
    latencyMs: z.number().nonnegative(),
    anchorSelection: SearchClusterAnchorSelectionSchema.optional(),
  }),
  result: z.object({ totalCount: count }),
  limitations: z.array(z.string()).optional(),
});
export type SearchClusterDetectedPayload = z.output<typeof SearchClusterDetectedPayloadSchema>;

export type PublishClusterEvent = (payload: SearchClusterDetectedPayload) => void;

export interface SearchOutcome
  extends Pick<SearchClusterDetectedPayload, "vaultId" | "surface" | "primitive"> {
  /**
   * A plain string here, which is checked only by the schema. A value outside the three listed
   * ones means a warning and no event.
   */
  readonly groupBy?: string;
  readonly actionInvocationId?: string;
  readonly query: string;
  readonly resultCount: number;
  /**
   * Whether grouping was attempted, not whether it found anything. When false, the outcome is
   * "disabled", the latency is given as 0 and no anchor selection is told.
   */
  readonly hasClustered: boolean;
  readonly latencyMs: number;
  readonly clusters: readonly ClusterIndexEntry[];
  readonly ambiguousMiddle: boolean;
  readonly limitations?: readonly string[];
}

/** Never fails: a search is no worse for not being counted. */
export function publishSearchOutcome(
  search: SearchOutcome,
  publish: PublishClusterEvent,
  logger: Pick<NamedLogger, "warn">,
  subject = "search.cluster.detected",
): void {
  const { vaultId } = search;
  const payload = SearchClusterDetectedPayloadSchema.safeParse(describeOutcome(search));
  if (!payload.success) {
    // Each issue becomes one line with its dotted path, such as "clustering.clusterCount" followed
    // by a colon and the message.
    const issues = payload.error.issues.map(({ path, message }) => `${path.join(".")}: ${message}`);
    logger.warn(`${subject} payload failed schema validation`, { vaultId, issues });
    return;
  }
  try {
    // Passes on the parsed copy, from which the schema has dropped keys that it doesn't know,
    // rather than the object that was built.
    publish(payload.data);
  } catch (error) {
    logger.warn(`${subject} publish failed`, { vaultId, error: messageOf(error) });
  }
}

/**
 * The digest comes as 64 lowercase hex digits, which is the form that the query schema demands.
 * The text is hashed as it stands, so another case or an extra space gives another hash.
 */
export function hashSearchQuery(query: string): string {
  return hash("sha256", query);
}

function describeOutcome(search: SearchOutcome): z.input<typeof SearchClusterDetectedPayloadSchema> {
  const { vaultId, surface, primitive, groupBy, actionInvocationId, limitations = [] } = search;
  const { clusters, ambiguousMiddle, hasClustered, resultCount } = search;
  const isClustered = clusters.length > 0;
  // With clusters, one that has the signal is enough. Without any, both signals repeat
  // ambiguousMiddle, so they don't tell which of the two was met.
  const tells = (signal: "anchorMatchSignal" | "densitySignal") =>
    isClustered ? clusters.some((cluster) => cluster[signal]) : ambiguousMiddle;
  // Optional values are left out when absent instead of being set to undefined, and an empty list
  // of limitations counts as absent. Descendants are summed over all clusters, so two with 2 and 3
  // give 5, while the anchor selection is that of the first cluster alone.
  return {
    vaultId,
    surface,
    primitive,
    ...(groupBy !== undefined && { groupBy: groupBy as z.input<typeof SearchClusterGroupBySchema> }),
    ...(actionInvocationId !== undefined && { actionInvocationId }),
    query: { hash: hashSearchQuery(search.query) },
    clustering: {
      attempted: hasClustered,
      outcome: outcomeOf(search),
      clusterCount: clusters.length,
      flatBlockCount: resultCount,
      signals: {
        anchorMatch: tells("anchorMatchSignal"),
        density: tells("densitySignal"),
        descendantCount: clusters.reduce((sum, cluster) => sum + cluster.descendantSourceUids.length, 0),
      },
      latencyMs: hasClustered ? search.latencyMs : 0,
      ...(hasClustered && clusters[0] && { anchorSelection: clusters[0].anchorSelection }),
    },
    result: { totalCount: resultCount },
    ...(limitations.length > 0 && { limitations: [...limitations] }),
  };
}

/**
 * The order matters: a search without grouping is "disabled" whatever else it carries, and
 * clusters take precedence over an ambiguous rest. Only a grouped search with neither is "flat".
 */
function outcomeOf({ hasClustered, clusters, ambiguousMiddle }: SearchOutcome) {
  if (!hasClustered) return "disabled";
  if (clusters.length > 0) return "clustered";
  return ambiguousMiddle ? "ambiguous-middle" : "flat";
}
