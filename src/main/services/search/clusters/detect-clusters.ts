/*
 * Decides for each tree of hits whether one block above or among them can stand for the rest. Hits
 * are split by datastore and topmost block, an anchor is chosen for each tree, and the tree then
 * yields either one cluster or a block item for each hit. Two signals decide: whether the anchor
 * was itself found, and whether enough hits lie below it. The combined items are sorted by their
 * best score at the end.
 */
import type { ClusterHit } from "./cluster-hit.ts";
import {
  type AnchorPolicy,
  isBelow,
  listAnchorCandidates,
  type SelectedAnchor,
  selectAnchor,
  treeRootOf,
} from "./select-anchor.ts";

export interface TreeGroup {
  readonly datastore: number;
  /** The source uid of the topmost block. */
  readonly treeRoot: string;
  readonly hits: readonly ClusterHit[];
}

export interface ClusterDetectionOptions {
  readonly minDescendantsForCluster?: number;
  readonly anchorPolicy?: AnchorPolicy;
  /** A conservative look wants a document to be found itself and to hold several hits, a permissive one either. */
  readonly evaluationMode?: "conservative" | "permissive";
}

export interface ClusterDetectionInput {
  readonly hits: readonly ClusterHit[];
  /** The blocks above the hits that are no hits themselves. All of them: a missing one would move an anchor. */
  readonly ancestors: readonly ClusterHit[];
  readonly options?: ClusterDetectionOptions;
}

export interface BlockItem {
  readonly kind: "block";
  readonly hit: ClusterHit;
  /** Only a permissive look would group it. */
  readonly ambiguousMiddle?: true;
}

export interface ClusterItem extends SelectedAnchor {
  readonly kind: "cluster";
  readonly anchorMatched: boolean;
  /** The best first. */
  readonly descendants: readonly ClusterHit[];
  readonly datastore: number;
  readonly densitySignal: boolean;
  readonly anchorMatchSignal: boolean;
}

export type ClusterDetectionItem = BlockItem | ClusterItem;

type RowsByUid = ReadonlyMap<string, ClusterHit>;

const DEFAULT_MIN_DESCENDANTS = 2;

/** Groups hits that are in the same document, thread or section, and leaves the others as they are. */
export function detectClusters({
  hits,
  ancestors,
  options = {},
}: ClusterDetectionInput): ClusterDetectionItem[] {
  const rows = new Map<number, Map<string, ClusterHit>>();
  // Hits come last, so where a uid is in both lists the row with the score replaces the one
  // without. The maps are kept apart by datastore because the same uid may occur in several.
  for (const row of [...ancestors, ...hits]) {
    const known = rows.get(row.datastore) ?? new Map<string, ClusterHit>();
    rows.set(row.datastore, known.set(row.source_uid, row));
  }
  // The lookup can't miss, since the loop above entered a map for the datastore of every hit.
  // Equal scores are ordered by uid, which keeps the result independent of the order of the input.
  return groupHitsByTreeRoot(hits)
    .flatMap((group) => evaluateTreeGroup(group, rows.get(group.datastore)!, options))
    .toSorted((one, other) => bestScoreOf(other) - bestScoreOf(one) || compareUids(uidOf(one), uidOf(other)));
}

/**
 * Groups by datastore first, as equal root uids in two datastores are two trees. No group is ever
 * empty, which selectAnchor relies on when it reads the first hit.
 */
export function groupHitsByTreeRoot(hits: readonly ClusterHit[]): TreeGroup[] {
  return [...Map.groupBy(hits, ({ datastore }) => datastore)].flatMap(([datastore, ofDatastore]) =>
    [...Map.groupBy(ofDatastore, treeRootOf)].map(([treeRoot, ofTree]) => ({
      datastore,
      treeRoot,
      hits: ofTree,
    })),
  );
}

function evaluateTreeGroup(
  { datastore, hits }: TreeGroup,
  rows: RowsByUid,
  { minDescendantsForCluster, anchorPolicy, evaluationMode }: ClusterDetectionOptions,
): ClusterDetectionItem[] {
  const candidates = listAnchorCandidates(hits);
  const selected = selectAnchor(candidates, hits, anchorPolicy ?? "nearest-titled-ancestor", rows);
  // Without an anchor there is nothing a permissive look could group either, so these blocks are
  // not marked as ambiguous.
  if (!selected) return hits.map((hit) => ({ kind: "block", hit }));
  const { anchor } = selected;
  // The anchor is not below itself, so finding it adds nothing to the density. A found file with
  // one found text has one descendant, which is less than the default of 2.
  const descendants = hits
    .filter((hit) => isBelow(hit, anchor))
    .toSorted(
      (one, other) =>
        other.retrievalScore - one.retrievalScore || compareUids(one.source_uid, other.source_uid),
    );
  const anchorMatched = hits.some(({ source_uid: uid }) => uid === anchor.source_uid);
  const isDense = descendants.length >= toMinDescendants(minDescendantsForCluster);
  // Two messages in a chat that was not found are dense but unmatched: the permissive mode makes a
  // cluster of them, any other mode, including none given, does not.
  const isCluster = evaluationMode === "permissive" ? anchorMatched || isDense : anchorMatched && isDense;
  if (isCluster) {
    const signals = { anchorMatched, anchorMatchSignal: anchorMatched, densitySignal: isDense };
    return [{ kind: "cluster", ...selected, descendants, datastore, ...signals }];
  }
  // In permissive mode either signal has already led to a cluster, so this can only be true in the
  // conservative one.
  const isAmbiguous = anchorMatched || isDense;
  return hits.map((hit) => ({ kind: "block", hit, ...(isAmbiguous && { ambiguousMiddle: true }) }));
}

/**
 * Anything but a whole number from 1 up falls back to the default: 0, 2.5 and undefined all give
 * 2.
 */
function toMinDescendants(wanted: unknown): number {
  return Number.isInteger(wanted) && (wanted as number) >= 1 ? (wanted as number) : DEFAULT_MIN_DESCENDANTS;
}

/**
 * An anchor that was not found scores 0, so its best descendant decides. The first one is enough
 * because descendants are sorted by score.
 */
function bestScoreOf(item: ClusterDetectionItem): number {
  if (item.kind === "block") return item.hit.retrievalScore;
  return Math.max(item.anchor.retrievalScore, item.descendants[0]?.retrievalScore ?? 0);
}

function uidOf(item: ClusterDetectionItem): string {
  return item.kind === "block" ? item.hit.source_uid : item.anchor.source_uid;
}

function compareUids(one: string, other: string): number {
  return one.localeCompare(other);
}
