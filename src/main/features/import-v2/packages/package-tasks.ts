import { reconcileDatastoreCommitJournals } from "./commit-journal-reconcile.ts";
import { ensureResourceIndex } from "./ensure-resource-index.ts";
import { trimDatastoreEventTrace } from "./event-trace.ts";
import { processPendingCompactions } from "./process-pending-compactions.ts";
import { loadResourceOwners } from "./resource-resolver.ts";

/** What takes the longer the more attachments a datastore has. Each task gets the path of its folder or file. */
export const PACKAGE_TASKS = {
  trimDatastoreEventTrace: (datastoreDir: string) => trimDatastoreEventTrace(datastoreDir),
  reconcileDatastoreCommitJournals,
  processPendingCompactions,
  ensureResourceIndex: (datastoreDir: string) => ensureResourceIndex({ datastoreDir }),
  loadResourceOwners,
};

export type PackageTaskName = keyof typeof PACKAGE_TASKS;
export type PackageTaskResult<Name extends PackageTaskName> = Awaited<
  ReturnType<(typeof PACKAGE_TASKS)[Name]>
>;
