/**
 * Holds the counts of an event and words them as one line, choosing by the event's type which of
 * them to show. Counts that don't belong to the type are ignored.
 */
export interface ActivityCounts {
  readonly addedBlocks: number;
  readonly changedBlocks: number;
  readonly deletedBlocks: number;
  readonly reparsedBlocks: number;
  readonly exportedBlocks: number;
  readonly datastoresSucceeded: number;
}

/** One line on what an event of the vault did. */
export function summarizeActivity(
  eventType: string,
  datastoreName: string | null,
  counts: ActivityCounts,
): string {
  // Only null is replaced; an empty name would stay empty.
  const name = datastoreName ?? "unknown";
  const { addedBlocks, changedBlocks, deletedBlocks, datastoresSucceeded } = counts;
  switch (eventType) {
    case "import":
      return `Import · ${name} (+${addedBlocks})`;
    case "update":
      return `Update · ${name} (+${addedBlocks} ~${changedBlocks} -${deletedBlocks})`;
    case "delete":
      return `Delete · ${name} (-${deletedBlocks})`;
    case "reparse":
      return `Reparse · ${name} (~${counts.reparsedBlocks})`;
    case "export":
      return `Export · ${name} (${counts.exportedBlocks} blocks)`;
    case "rehydration":
      // Only exactly 1 takes the singular, so none reads "0 datastores".
      return `Rehydration (${datastoresSucceeded} ${datastoresSucceeded === 1 ? "datastore" : "datastores"})`;
    // Types without a wording of their own, such as a rewind, still get a line.
    default:
      return "Activity recorded";
  }
}
