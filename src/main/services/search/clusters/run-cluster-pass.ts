import type { ClusterIndexEntry } from "../../../../../shared/search/cluster-index-entry.ts";
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { clusterAnchorTitle } from "./cluster-anchor-title.ts";
import { type ClusterRow, parseIdPath, toClusterHits } from "./cluster-hit.ts";
import { type ClusterDetectionOptions, type ClusterItem, detectClusters } from "./detect-clusters.ts";

/** Source uids by the datastore that they are in. */
export type UidsByDatastore = ReadonlyMap<number, ReadonlySet<string>>;

export interface ClusterPassResult {
  readonly clusters: readonly ClusterIndexEntry[];
  /** Those that only a permissive look finds. */
  readonly permissiveClusters: readonly ClusterIndexEntry[];
  readonly ambiguousMiddle: boolean;
  readonly limitations: readonly string[];
}

export interface ClusterPass {
  /** The found blocks. */
  readonly rows: readonly ClusterRow[];
  /** How well each of them matches, by its id. */
  readonly scores: ReadonlyMap<number, number>;
  readonly loadAncestors: (wanted: UidsByDatastore) => readonly ClusterRow[];
  /** What the log says when they can't be loaded. */
  readonly failureMessage: string;
  readonly logger: Pick<NamedLogger, "warn">;
}

export type ClusterSearch = Pick<ClusterPass, "rows" | "scores"> & {
  readonly ancestors: readonly ClusterRow[];
  readonly anchorPolicy?: ClusterDetectionOptions["anchorPolicy"];
};

export const ANCESTOR_PRELOAD_FAILED = "ancestor-preload-failed";
export const ANCESTOR_PRELOAD_PARTIAL = "ancestor-preload-partial";

const NO_CLUSTERS: ClusterPassResult = {
  clusters: [],
  permissiveClusters: [],
  ambiguousMiddle: false,
  limitations: [],
};

/** Finds the groups among the results of a search. The results themselves stay as they are. */
export function runClusterPass({
  rows,
  scores,
  loadAncestors,
  failureMessage,
  logger,
}: ClusterPass): ClusterPassResult {
  const wanted = findNeededAncestors(rows);
  let ancestors: readonly ClusterRow[] = [];
  try {
    if (wanted.size > 0) ancestors = loadAncestors(wanted);
  } catch (error) {
    logger.warn(failureMessage, { error: messageOf(error) });
    return { ...NO_CLUSTERS, limitations: [ANCESTOR_PRELOAD_FAILED] };
  }
  return findClusters({ rows, scores, ancestors });
}

/** The blocks above the found ones that were not found themselves. */
export function findNeededAncestors(rows: readonly ClusterRow[]): Map<number, Set<string>> {
  const needed = new Map<number, Set<string>>();
  for (const [datastore, found] of Map.groupBy(rows, (row) => row.datastore)) {
    const ancestors = new Set(found.flatMap(({ id_path: path }) => parseIdPath(path)));
    for (const { source_uid: uid } of found) ancestors.delete(uid);
    if (ancestors.size > 0) needed.set(datastore, ancestors);
  }
  return needed;
}

/** As `runClusterPass`, for whoever has loaded the needed ancestors. */
export function findClusters({ rows, scores, ancestors, anchorPolicy }: ClusterSearch): ClusterPassResult {
  const incomplete = findIncompleteDatastores(rows, ancestors);
  const isComplete = (row: ClusterRow) => !incomplete.has(row.datastore);
  const limitations = incomplete.size > 0 ? [ANCESTOR_PRELOAD_PARTIAL] : [];
  const usable = rows.filter(isComplete);
  if (usable.length === 0) return { ...NO_CLUSTERS, limitations };
  const titles = new Map([...ancestors, ...rows].map((row) => [keyOf(row), row.content]));
  const input = {
    hits: toClusterHits(usable, scores),
    ancestors: toClusterHits(ancestors.filter(isComplete)),
  };
  const options = { ...(anchorPolicy && { anchorPolicy }) };
  const items = detectClusters({ ...input, options });
  const clusters = items.filter((item) => item.kind === "cluster");
  const ambiguousMiddle = items.some((item) => item.kind === "block" && item.ambiguousMiddle);
  const known = new Set(clusters.map(({ anchor }) => anchor.source_uid));
  const permissive = ambiguousMiddle
    ? detectClusters({ ...input, options: { ...options, evaluationMode: "permissive" } })
        .filter((item) => item.kind === "cluster")
        .filter(({ anchor }) => !known.has(anchor.source_uid))
    : [];
  const toEntry = (cluster: ClusterItem) => toClusterIndexEntry(cluster, titles);
  return {
    clusters: clusters.map(toEntry),
    permissiveClusters: permissive.map(toEntry),
    ambiguousMiddle,
    limitations,
  };
}

/** The titles are the contents of blocks, whose first lines count. */
function toClusterIndexEntry(cluster: ClusterItem, titles: ReadonlyMap<string, string>): ClusterIndexEntry {
  const { anchor, descendants, anchorSelection, anchorMatched, densitySignal, anchorMatchSignal } = cluster;
  return {
    anchorSourceUid: anchor.source_uid,
    anchorTitle: clusterAnchorTitle(titles.get(keyOf(anchor)) ?? anchor.content),
    descendantSourceUids: descendants.map(({ source_uid: uid }) => uid),
    anchorSelection,
    anchorMatched,
    densitySignal,
    anchorMatchSignal,
  };
}

/** Those that lack a block above a found one: another block would seem to be the nearest with a title. */
function findIncompleteDatastores(
  rows: readonly ClusterRow[],
  ancestors: readonly ClusterRow[],
): ReadonlySet<number> {
  const loaded = new Set(ancestors.map(keyOf));
  const lacksOne = ([datastore, uids]: [number, ReadonlySet<string>]) =>
    [...uids].some((uid) => !loaded.has(keyOf({ datastore, source_uid: uid })));
  return new Set([...findNeededAncestors(rows)].filter(lacksOne).map(([datastore]) => datastore));
}

function keyOf({ datastore, source_uid: uid }: Pick<ClusterRow, "datastore" | "source_uid">): string {
  return `${datastore}:${uid}`;
}
