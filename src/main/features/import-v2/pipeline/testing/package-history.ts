import { readFileSync } from "node:fs";
import { join } from "node:path";
import { eventPackageDir, listEventSequences } from "../../packages/event-folders.ts";
import { isCommittedEvent } from "../../packages/is-committed-event.ts";
import { type CsvRecord, parseCsvSync } from "../../shared/csv.ts";
import type { Contents } from "./notes-import.ts";

export interface PackagedState {
  readonly sequence: number;
  readonly contents: Contents;
  /** The package's state with its own changes undone: that of the package before it. */
  readonly contentsBefore: Contents;
}

/** What each package of a datastore says that it holds, oldest first. */
export async function readPackageHistory(datastoreDir: string): Promise<PackagedState[]> {
  const states: PackagedState[] = [];
  for (const sequence of await listEventSequences(datastoreDir)) {
    if (!(await isCommittedEvent(datastoreDir, sequence))) continue;
    const read = (name: string) =>
      parseCsvSync(
        readFileSync(join(eventPackageDir(datastoreDir, sequence), name), "utf8").replace(/^#.*\n/, ""),
      );
    const contents = Object.fromEntries(read("blocks.csv").map((row) => [row.sourceUid, row.content]));
    states.push({ sequence, contents, contentsBefore: undo(contents, read("blocks_diff.csv")) });
  }
  return states;
}

function undo(contents: Contents, changes: readonly CsvRecord[]): Contents {
  const before = new Map(Object.entries(contents));
  for (const { sourceUid = "", content = "", diff_type, changes: list = "[]" } of changes) {
    if (diff_type === "added") before.delete(sourceUid);
    if (diff_type === "deleted") before.set(sourceUid, content);
    for (const { property, oldValue, newValue } of JSON.parse(list)) {
      if (property === "content" && oldValue !== newValue) before.set(sourceUid, oldValue);
    }
  }
  return Object.fromEntries(before);
}
