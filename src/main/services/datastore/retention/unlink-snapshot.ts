import { rm } from "node:fs/promises";
import { dirname } from "node:path";
import { flushFiles } from "../../../features/import-v2/packages/flush-files.ts";
import { hasLaterSnapshot } from "./has-later-snapshot.ts";
import { measureSnapshot, snapshotPath } from "./prune-link-inputs.ts";

/** Removes the blocks of one event's snapshot; what the event changed stays. One that is gone already is as good. */
export async function unlinkSnapshot(datastoreDir: string, sequence: number): Promise<void> {
  if ((await measureSnapshot(datastoreDir, sequence)) === null) return;
  // Whatever was planned: should the vault be lost, nothing else could bring the datastore back.
  if (!(await hasLaterSnapshot(datastoreDir, sequence))) {
    throw new Error(`The snapshot of event ${sequence} is the newest that there is`);
  }
  const path = snapshotPath(datastoreDir, sequence);
  await rm(path, { force: true });
  // The journal that would remove it again after a power cut goes next.
  await flushFiles([dirname(path)]);
}
