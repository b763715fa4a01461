import { stat } from "node:fs/promises";
import { listEventSequences } from "../../../features/import-v2/packages/event-folders.ts";
import { hasWholeSnapshot } from "../../../features/import-v2/packages/examine-snapshot.ts";
import { isCommittedEvent } from "../../../features/import-v2/packages/is-committed-event.ts";
import { measureSnapshot, snapshotPath } from "./prune-link-inputs.ts";

/** The file that was read last and found whole: many older ones may be asked about in turn. */
let lastWhole = "";

/** Whether a later event could bring the datastore back, should the vault be lost. To be called in a thread. */
export async function hasLaterSnapshot(datastoreDir: string, sequence: number): Promise<boolean> {
  for (const later of (await listEventSequences(datastoreDir)).toReversed()) {
    if (later <= sequence) return false;
    if (!(await measureSnapshot(datastoreDir, later)) || !(await isCommittedEvent(datastoreDir, later)))
      continue;
    const path = snapshotPath(datastoreDir, later);
    const { ino, mtimeMs, size } = await stat(path);
    const file = `${path} ${ino} ${mtimeMs} ${size}`;
    if (file !== lastWhole && !(await hasWholeSnapshot(datastoreDir, later))) continue;
    lastWhole = file;
    return true;
  }
  return false;
}
