/*
 * Words one event as an English sentence, chosen by its type and filled with its block counts. A
 * rehydration is the exception: its numbers come from the JSON text of the event, with a fixed
 * sentence where that can't be read.
 */
import { z } from "zod";
import type { ActivityFeedEvent } from "./dashboard-records.ts";

/**
 * A missing number counts as 0, while one of the wrong type fails the parse and leads to the fixed
 * sentence.
 */
const RehydrationSchema = z.object({
  datastoresSucceeded: z.number().default(0),
  totalBlocks: z.number().default(0),
});

/** One sentence on what happened, for people. `metadata` is the text that the event itself carries. */
export function generateEventSummary(
  event: Omit<ActivityFeedEvent, "summary">,
  metadata: string | null,
): string {
  const { addedBlocks, changedBlocks, deletedBlocks, reparsedBlocks, exportedBlocks, filesCreated } = event;
  const datastore = event.datastoreName || "datastore";
  switch (event.type) {
    case "import":
      return `Imported ${addedBlocks} blocks to ${datastore}`;
    case "update":
      // With 1 added and 2 changed both are named; with one of them at 0 only the other is; with
      // neither, just the datastore.
      if (addedBlocks > 0 && changedBlocks > 0) {
        return `Added ${addedBlocks} and updated ${changedBlocks} blocks in ${datastore}`;
      }
      if (addedBlocks > 0) return `Added ${addedBlocks} blocks to ${datastore}`;
      return changedBlocks > 0 ? `Updated ${changedBlocks} blocks in ${datastore}` : `Updated ${datastore}`;
    case "delete":
      return `Deleted ${deletedBlocks} blocks from ${datastore}`;
    case "reparse":
      return `Reparsed ${reparsedBlocks} blocks in ${datastore}`;
    case "export":
      return `Exported ${exportedBlocks} blocks from ${datastore} (${filesCreated} files)`;
    case "rehydration":
      return summarizeRehydration(metadata);
    default:
      return "Activity recorded";
  }
}

function summarizeRehydration(metadata: string | null): string {
  try {
    // Null metadata is read as an empty object, so it gives "Rehydrated 0 datastores with 0
    // blocks" and not the sentence below.
    const { datastoresSucceeded, totalBlocks } = RehydrationSchema.parse(JSON.parse(metadata || "{}"));
    const datastores = datastoresSucceeded === 1 ? "datastore" : "datastores";
    return `Rehydrated ${datastoresSucceeded} ${datastores} with ${totalBlocks} blocks`;
  } catch {
    return "Vault rehydrated";
  }
}
