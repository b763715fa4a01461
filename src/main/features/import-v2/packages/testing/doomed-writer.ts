// Started by tests as a process of its own, which is killed at a point of the write path:
//   node doomed-writer.ts commit|reconcile|compact DATASTORE-FOLDER FAULT-LABEL
// The commit adds an event: it has all files that the datastore knows, and a new one.
import { writeFileSync } from "node:fs";
import { flushCompileCache } from "node:module";
import { join } from "node:path";
import { reconcileDatastoreCommitJournals } from "../commit-journal-reconcile.ts";
import { compactCommittedEvent } from "../compact-committed-event.ts";
import { acquireDatastoreLock } from "../datastore-write-lock.ts";
import { eventPackageDir, listEventSequences, resourceIndexPath } from "../event-folders.ts";
import { faultInjector } from "../fault-injector.ts";
import { processPendingCompactions } from "../process-pending-compactions.ts";
import { loadResourceIndex } from "../resource-index.ts";
import { resourceImport } from "./resource-import.ts";

const [task, datastoreDir = "", killAt] = process.argv.slice(2);

faultInjector.maybeThrow = (label) => {
  if (label !== killAt) return;
  flushCompileCache();
  process.kill(process.pid, "SIGKILL");
};

if (task === "commit") await commit();
if (task === "reconcile") await reconcileDatastoreCommitJournals(datastoreDir);
if (task === "compact") await processPendingCompactions(datastoreDir);

async function commit(): Promise<void> {
  const lock = await acquireDatastoreLock(datastoreDir, { importId: "doomed" });
  const newEventSequence = Math.max(...(await listEventSequences(datastoreDir))) + 1;
  const { commit, event, source } = await resourceImport(datastoreDir, newEventSequence, "doomed");
  const { entries } = await loadResourceIndex(resourceIndexPath(datastoreDir));
  const known = Object.values(entries).map(({ originalName }) => source(originalName.replace(".txt", "")));
  await commit([...known, source("new")]);
  writeFileSync(join(eventPackageDir(datastoreDir, newEventSequence), "metadata.json"), "{}");
  await compactCommittedEvent(event);
  await lock.release();
}
