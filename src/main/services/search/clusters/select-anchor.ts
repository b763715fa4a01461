import type { AnchorSelection } from "../../../../../shared/search/cluster-index-entry.ts";
import { clusterAnchorTitle } from "./cluster-anchor-title.ts";
import type { ClusterHit } from "./cluster-hit.ts";

export type AnchorPolicy = AnchorSelection["policy"];

export interface SelectedAnchor {
  readonly anchor: ClusterHit;
  readonly anchorSelection: AnchorSelection;
}

/** What they hold belongs together no more than what lies side by side in a drawer. */
const MERE_CONTAINERS = ["folder", "archive", "feed", "source", "table", "table-row"];
const MERE_COLLECTIONS = ["Archive", "Collection"];
const ROLES_WITH_TITLE = ["container", "entry"];
/** Parts of a document that have a title of their own. */
const SECTIONS = ["heading", "block"];

/** The blocks above the hits of a tree, by which the hits may be grouped. */
export function listAnchorCandidates(hits: readonly ClusterHit[]): string[] {
  return [...new Set(hits.flatMap(ancestorsOf))];
}

/** The block that stands best for the hits of a tree, if one does. The rows are by source uid. */
export function selectAnchor(
  candidates: readonly string[],
  hits: readonly ClusterHit[],
  policy: AnchorPolicy,
  rows: ReadonlyMap<string, ClusterHit>,
): SelectedAnchor | undefined {
  if (policy === "root") {
    const root = rows.get(treeRootOf(hits[0]!));
    return root && candidates.includes(root.source_uid)
      ? describe(root, policy, countWithin(root, hits))
      : undefined;
  }
  const titled = new Set(candidates.filter((uid) => isTitled(rows.get(uid))));
  const found = new Set(hits.map((hit) => hit.source_uid));
  // A document that was itself found stands for its hits rather than one of its sections.
  const counts = new Map([...titled].map((uid) => [uid, Number(found.has(uid))]));
  for (const hit of hits) {
    for (const uid of sectionsAround(hit, titled, rows)) counts.set(uid, counts.get(uid)! + 1);
  }
  const anchors = [...counts].map(([uid, hitCount]) => describe(rows.get(uid)!, policy, hitCount));
  return anchors.toSorted(byFitness)[0];
}

export function treeRootOf({ id_path: path, source_uid: uid }: ClusterHit): string {
  return path[0] ?? uid;
}

export function isBelow(hit: ClusterHit, { source_uid: uid }: ClusterHit): boolean {
  return hit.source_uid !== uid && hit.id_path.includes(uid);
}

/** From the nearest section that the hit is in up to its document. What is above that tells nothing of the hit. */
function sectionsAround(
  hit: ClusterHit,
  titled: ReadonlySet<string>,
  rows: ReadonlyMap<string, ClusterHit>,
): string[] {
  const upwards = ancestorsOf(hit)
    .filter((uid) => titled.has(uid))
    .reverse();
  const document = upwards.findIndex((uid) => !isSection(rows.get(uid)!));
  return document < 0 ? upwards : upwards.slice(0, document + 1);
}

function ancestorsOf({ id_path: path, source_uid: uid }: ClusterHit): readonly string[] {
  return path.at(-1) === uid ? path.slice(0, -1) : path;
}

function isTitled(row: ClusterHit | undefined): boolean {
  if (!row || clusterAnchorTitle(row.content) === null) return false;
  const [, role, thing = ""] = row.shape;
  if (isSection(row)) return true;
  if (role) return ROLES_WITH_TITLE.includes(role) && !MERE_CONTAINERS.includes(thing);
  // Not every source tells what its blocks are.
  return row.is_boundary && !MERE_COLLECTIONS.includes(row.entity?.type ?? "");
}

function isSection({ shape }: ClusterHit): boolean {
  return SECTIONS.includes(shape[2] ?? "");
}

function countWithin(anchor: ClusterHit, hits: readonly ClusterHit[]): number {
  return hits.filter((hit) => hit.source_uid === anchor.source_uid || isBelow(hit, anchor)).length;
}

function describe(anchor: ClusterHit, policy: AnchorPolicy, hitCount: number): SelectedAnchor {
  return { anchor, anchorSelection: { policy, depth: ancestorsOf(anchor).length, hitCount } };
}

/** Of those with the most hits, the nearest to them. */
function byFitness(
  { anchorSelection: one }: SelectedAnchor,
  { anchorSelection: other }: SelectedAnchor,
): number {
  return other.hitCount - one.hitCount || other.depth - one.depth;
}
