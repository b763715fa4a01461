import { readdir, rename, rm } from "node:fs/promises";
import { join } from "node:path";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { listFolder } from "./event-folders.ts";

const log = OTelLoggerFactory.getLogger("kestrune.import-v2.commit-journal.reconcile");

const ENDING = ".merge-tmp";

/**
 * The events whose folders still have the name that they bear while the rest of their package is copied into
 * them. Nobody finds their attachments there.
 */
export async function findInterruptedMerges(datastoreDir: string): Promise<string[]> {
  const names = new Set(await listFolder(join(datastoreDir, "events")));
  return [...names]
    .filter((name) => name.endsWith(ENDING))
    .map((name) => name.slice(0, -ENDING.length))
    .filter((event) => !names.has(event));
}

/** The caller holds the writer lock, since an import could be at work on the merge. */
export async function restoreInterruptedMerges(datastoreDir: string): Promise<void> {
  for (const event of await findInterruptedMerges(datastoreDir)) {
    const folder = join(datastoreDir, "events", event);
    const merging = folder + ENDING;
    await removeMergedFiles(merging);
    await rename(merging, folder);
    log.warn("Restored the attachments of an interrupted merge", { datastoreDir, event });
  }
}

/** Only the attachments were there before the merge. The last copied file may be cut short. */
export async function removeMergedFiles(merging: string): Promise<void> {
  for (const name of await readdir(merging)) {
    if (name !== "resources") await rm(join(merging, name), { recursive: true, force: true });
  }
}
