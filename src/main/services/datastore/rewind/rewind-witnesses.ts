import { createHash } from "node:crypto";
import { preserveReservedMetadataKey } from "../../../features/import-v2/blocks/block-metadata.ts";
import { toStructureType } from "../../../features/import-v2/blocks/to-structure-type.ts";
import type { PropertyChange } from "../../../features/import-v2/framework/property-change.ts";
import type { TempDatabase } from "../../../features/import-v2/framework/temp-database.ts";
import type { PreMutationFingerprint, RewindCommitMarker } from "./rewind-marker.ts";

/** Enough to tell two states apart; each costs a look-up after a crash. */
const MAX_WITNESSES = 256;

/** The fields of a block by which a rewind can change it. */
export interface RewindBlockTuple {
  readonly content: string | null;
  readonly metadata: string | null;
  readonly structure_type: string | null;
  /** The parent's `source_uid`. */
  readonly container: string | null;
  readonly sequence: number | null;
  readonly is_boundary: number | null;
  readonly is_entry: number | null;
}

export interface LiveBlockState {
  readonly liveBlockCount: number;
  /** In the order of the marker's witnesses; null for a block that is not there. */
  readonly liveWitnessHashes: readonly (string | null)[];
}

/** The vault holds neither the blocks from before the rewind nor those from after it. */
export class RewindReconcileCorruptionError extends Error {
  override readonly name = "RewindReconcileCorruptionError";
  readonly marker: RewindCommitMarker;
  readonly detail: string;

  constructor(marker: RewindCommitMarker, detail: string) {
    super(`Rewind of datastore ${marker.datastoreGuid} (importId=${marker.importId}): ${detail}`);
    this.marker = marker;
    this.detail = detail;
  }
}

interface ChangedNames {
  readonly source_uid: string;
  /** Of a block that is renamed. */
  readonly previous_uid: string | null;
}

type WrittenRow = RewindBlockTuple & {
  readonly changes: string;
  /** Of the same block before; null for a new one. */
  readonly old_metadata: string | null;
};

const SELECT_CHANGED = `
  SELECT diff.source_uid, previous_uid FROM diff_result AS diff
  LEFT JOIN previous_state AS old ON old.source_uid = diff.source_uid
  WHERE diff_type <> 'unchanged' ORDER BY diff.source_uid LIMIT ${MAX_WITNESSES}`;
const SELECT_OLD = `
  SELECT content, metadata, structure_type, coalesce(previous_container, container) AS container, sequence,
    is_boundary, is_entry
  FROM previous_state WHERE id = coalesce(
    (SELECT id FROM previous_state WHERE previous_uid = :name),
    (SELECT id FROM previous_state WHERE source_uid = :name AND previous_uid IS NULL))`;
const SELECT_NEW = `
  SELECT new.content, new.metadata, new.structure_type, new.container, new.sequence, new.is_boundary, new.is_entry,
    diff.changes, old.metadata AS old_metadata
  FROM new_state AS new JOIN diff_result AS diff USING (source_uid) LEFT JOIN previous_state AS old USING (source_uid)
  WHERE new.source_uid = :name`;

export function hashRewindBlockTuple(block: RewindBlockTuple): string {
  const hash = createHash("sha256");
  const fields = [
    block.content ?? "",
    block.metadata ?? "{}",
    block.structure_type ?? "",
    block.container ?? "\0NULL",
    String(Number(block.sequence) || 0),
    block.is_boundary ? "1" : "0",
    block.is_entry ? "1" : "0",
  ];
  for (const field of fields) hash.update(`${Buffer.byteLength(field)}:${field}\0`);
  return hash.digest("hex");
}

/** Remembers by a few changed blocks how the datastore looks before the rewind, and how it will look after it. */
export function buildRewindFingerprint(
  tempDb: TempDatabase,
  counts: Pick<PreMutationFingerprint, "tipBlockCount" | "stateNBlockCount">,
): PreMutationFingerprint {
  const names = tempDb.all<ChangedNames>(SELECT_CHANGED);
  // One that is renamed shows under both of its names.
  const sourceUids = new Set(
    names.flatMap(({ source_uid, previous_uid }) => [previous_uid ?? [], source_uid].flat()),
  );
  const contentWitnesses = [...sourceUids].flatMap((name) => {
    const tip = tempDb.get<RewindBlockTuple>(SELECT_OLD, { name });
    const stateN = tempDb.get<WrittenRow>(SELECT_NEW, { name });
    if (!tip && !stateN) return [];
    return {
      sourceUid: name,
      tip: tip ? hashRewindBlockTuple(tip) : null,
      stateN: stateN ? hashRewindBlockTuple(asWritten(stateN)) : null,
    };
  });
  return { ...counts, contentWitnesses };
}

/** Whether the vault holds the blocks from before the rewind or those from after it. */
export function classifyRewindWitnesses(
  marker: RewindCommitMarker,
  { liveBlockCount: live, liveWitnessHashes }: LiveBlockState,
): "tip" | "state-n" {
  const { tipBlockCount, stateNBlockCount, contentWitnesses } = marker.preMutationFingerprint;
  const counts = `tip=${tipBlockCount}, stateN=${stateNBlockCount}`;
  const refuse = (detail: string) => new RewindReconcileCorruptionError(marker, detail);
  const found = { ambiguous: 0, tip: 0, stateN: 0, foreign: 0 };
  for (const [index, { tip, stateN }] of contentWitnesses.entries()) {
    const hash = liveWitnessHashes[index] ?? null;
    if (hash === tip) found[hash === stateN ? "ambiguous" : "tip"] += 1;
    else found[hash === stateN ? "stateN" : "foreign"] += 1;
  }

  if (found.foreign > 0) {
    throw refuse(
      `${found.foreign} witness(es) match neither tip nor state(N) (mid-write / tamper); liveCount=${live} (${counts})`,
    );
  }
  if (found.tip > 0 && found.stateN > 0) throw refuse("witnesses split across both sides");
  if (found.tip > 0) {
    if (live === tipBlockCount) return "tip";
    throw refuse(`tip-side witnesses but liveCount=${live} != tipCount=${tipBlockCount}`);
  }
  if (found.stateN > 0) {
    if (live === stateNBlockCount) return "state-n";
    throw refuse(`state(N)-side witnesses but liveCount=${live} != stateNCount=${stateNBlockCount}`);
  }
  const isBoth = live === tipBlockCount && live === stateNBlockCount;
  if (found.ambiguous > 0 && isBoth) {
    throw refuse(
      `${found.ambiguous}/${contentWitnesses.length} witnesses are ambiguous (tip===state(N)) and tip/state(N) ` +
        `counts are equal (${live}) for a non-no-op rewind — cannot discriminate the roll-back vs roll-forward ` +
        "window (this should be unreachable with the full-tuple fingerprint; the no-op N===T case is rejected upstream)",
    );
  }
  if (live === stateNBlockCount) return "state-n";
  if (live === tipBlockCount) return "tip";
  throw refuse(
    `liveCount=${live} matches neither tip=${tipBlockCount} nor stateN=${stateNBlockCount}, and no witness resolved the side`,
  );
}

/** The block writer leaves metadata alone that says the same, and keeps what the application had added. */
function asWritten({ changes, old_metadata, ...block }: WrittenRow): RewindBlockTuple {
  const structure_type = toStructureType(block.structure_type ?? "");
  if (old_metadata === null) return { ...block, structure_type };
  const isReplaced = (JSON.parse(changes) as PropertyChange[]).some(
    ({ property }) => property === "metadata",
  );
  const metadata = isReplaced ? preserveReservedMetadataKey(old_metadata, block.metadata) : old_metadata;
  return { ...block, structure_type, metadata };
}
