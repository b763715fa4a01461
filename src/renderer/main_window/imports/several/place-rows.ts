import type { UiDatastore } from "../../../../../shared/data-grid/ui-datastore.ts";
import { findImporter, type Importer } from "../importers.ts";
import { findLikelyTarget } from "../likely-target.ts";
import type { FoundExport } from "../recognise-export.ts";
import { findUpdatable } from "../service-datasets.ts";
import type { SeveralRow } from "./several-draft.ts";

interface Candidate {
  readonly row: SeveralRow;
  readonly importer: Importer | undefined;
  readonly found: FoundExport | undefined;
  /** The sources that it could bring up to date. */
  readonly updatable: readonly UiDatastore[];
}

/** Where one of the exports goes. */
export interface PlacedRow extends Candidate {
  /** The GUID of a source, or null for a new one. Undefined when only a person can tell. */
  readonly targetGuid: string | null | undefined;
  /** The oldest export of the same account, when that makes a new source. */
  readonly companion: SeveralRow | undefined;
  /** Whether it goes into one source with its companion. */
  readonly isJoining: boolean;
}

export function placeRows(
  rows: readonly SeveralRow[],
  found: readonly (FoundExport | undefined)[],
  datastores: readonly UiDatastore[],
): readonly PlacedRow[] {
  const candidates = rows.map((row, index): Candidate => {
    const importer = findImporter(row.kind);
    const updatable = importer ? findUpdatable(importer, datastores) : [];
    return { row, importer, found: found[index], updatable };
  });
  return candidates.map((candidate) => {
    const { row } = candidate;
    const oldest = findOldestOfAccount(candidate, candidates);
    const isFollowing = oldest !== undefined && row.target === undefined;
    const companion = oldest && chooseTarget(oldest) === null ? oldest.row : undefined;
    const isJoining = isFollowing && companion !== undefined;
    return { ...candidate, targetGuid: chooseTarget(isFollowing ? oldest : candidate), companion, isJoining };
  });
}

/** The oldest first. */
export const byAge = (one: Pick<Candidate, "found">, other: Pick<Candidate, "found">): number =>
  Number(one.found?.updatedAt) - Number(other.found?.updatedAt);

/** The others go where it goes. None for itself. */
function findOldestOfAccount(candidate: Candidate, candidates: readonly Candidate[]): Candidate | undefined {
  const account = candidate.found?.owner?.account;
  if (!account) return undefined;
  const [oldest] = candidates.filter(({ found }) => found?.owner?.account === account).toSorted(byAge);
  return oldest === candidate ? undefined : oldest;
}

function chooseTarget({ row, found, importer, updatable }: Candidate): string | null | undefined {
  if (row.isPerFile) return null;
  if (row.target !== undefined) return row.target;
  if (!found || !importer || updatable.length === 0) return null;
  return findLikelyTarget(found, importer, updatable);
}
