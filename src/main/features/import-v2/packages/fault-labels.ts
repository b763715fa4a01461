/** The points of a datastore's write path where a test can make it stop as a crash would. */
export const FAULT_LABELS = {
  LOCK_ACQUIRED: "write-path:lock-acquired",
  LOCK_BEFORE_RELEASE: "write-path:lock-before-release",
  PREFLIGHT_DONE: "write-path:preflight-done",
  RESOURCES_COPIED: "write-path:resources-copied",
  N1_MANIFEST_WRITTEN: "write-path:n1-manifest-written",
  INDEX_WRITTEN: "write-path:index-written",
  PHASE_STARTING_MARKER_WRITTEN: "write-path:phase-starting-marker-written",
  PHASE_RESOURCES_WRITTEN_MARKER: "write-path:phase-resources-written-marker",
  PHASE_NEW_MANIFEST_MARKER: "write-path:phase-new-manifest-marker",
  PHASE_INDEX_WRITTEN_MARKER: "write-path:phase-index-written-marker",
  COMPACTION_BEFORE_REWRITE: "write-path:compaction-before-rewrite",
  COMPACTION_AFTER_REWRITE: "write-path:compaction-after-rewrite",
  COMPACTION_BEFORE_DELETE: "write-path:compaction-before-delete",
  PREDECESSOR_MANIFEST_REWRITTEN: "write-path:predecessor-manifest-rewritten",
  RECONCILE_BEFORE_REWRITE: "write-path:reconcile-before-rewrite",
  RECONCILE_AFTER_REWRITE: "write-path:reconcile-after-rewrite",
  REWIND_BEFORE_MARKER: "write-path:rewind-before-marker",
  REWIND_BEFORE_BLOCK_MUTATION: "write-path:rewind-before-block-mutation",
  REWIND_AFTER_MUTATION_BEFORE_MARKER_ADVANCE: "write-path:rewind-after-mutation-before-marker-advance",
  REWIND_AFTER_BLOCK_MUTATION: "write-path:rewind-after-block-mutation",
  REWIND_AFTER_EVENT_COMMIT: "write-path:rewind-after-event-commit",
  REWIND_BEFORE_VECTORS_CLEARED: "write-path:rewind-before-vectors-cleared",
  REWIND_AFTER_VECTORS_CLEARED: "write-path:rewind-after-vectors-cleared",
  REWIND_AFTER_EVENT_ROW_BEFORE_OWED: "write-path:rewind-after-event-row-before-owed",
} as const;

/**
 * A union of the catalog's values, not of its keys: `"write-path:lock-acquired"` is a
 * `FaultLabel`, `"LOCK_ACQUIRED"` is not. It depends on the `as const` above: without that each
 * value would widen to `string`, and `maybeThrow` would accept a misspelt label. A new entry joins
 * this type by itself, and also the list that `configure` checks against, which is made from the
 * same values. Where labels are passed as plain strings, the compiler doesn't notice a changed
 * value, and `configure` merely warns.
 */
export type FaultLabel = (typeof FAULT_LABELS)[keyof typeof FAULT_LABELS];
