import { REWIND_JOURNAL_SCHEMA_VERSION, type RewindCommitMarker } from "../rewind-marker.ts";

/** What a rewind without any changes writes down before it begins. */
export function markerOf(datastoreGuid: string): RewindCommitMarker {
  const counts = { addedBlocks: 0, changedBlocks: 0, deletedBlocks: 0, unchangedBlocks: 0 };
  const roots = { addedRootBlocks: 0, changedRootBlocks: 0, deletedRootBlocks: 0, unchangedRootBlocks: 0 };
  const sequences = { targetSequence: 1, sourceTipSequence: 2 };
  return {
    schemaVersion: REWIND_JOURNAL_SCHEMA_VERSION,
    importId: "attempt",
    eventGuid: "event",
    ...sequences,
    datastoreGuid,
    newEventSequence: 3,
    phase: "block-mutation-pending",
    startedAt: "",
    eventData: {
      ...counts,
      ...roots,
      ...sequences,
      datastoreId: 1,
      datastoreGuid,
      wordCount: 0,
      characterCount: 0,
      reconstructedBlockCount: 0,
      reconstructedResourceCount: 0,
      eventSequence: 3,
      noPackage: 0,
      eventPackagePath: null,
    },
    resourceManifestPlan: { reconstructedResourceCount: 0, resolvable: [], predecessorEntries: [] },
    preMutationFingerprint: { tipBlockCount: 0, stateNBlockCount: 0, contentWitnesses: [] },
    derivedStateClearPlan: {
      vaultId: "vault-1",
      removedBlockCount: 0,
      blocksAdded: 0,
      blocksModified: 0,
      graphScheduled: false,
      reaugmentTempDbPath: "/elsewhere/.rewind-reaugment-1.sqlite",
    },
  };
}
