/*
 * Gathers functions that work on a datastore's folder or files into one table keyed by task name,
 * and derives the types of a task's name, input and result from that table. A function added to
 * it, directly or through one of the spread groups, enters all three types without another edit.
 * Where two groups share a key, the later spread wins.
 */
import { HISTORY_TASKS } from "../../../services/datastore/inspection/history-tasks.ts";
import { INSPECTION_TASKS } from "../../../services/datastore/inspection/inspection-tasks.ts";
import { RETENTION_TASKS } from "../../../services/datastore/retention/retention-tasks.ts";
import { REVIEW_TASKS } from "../../../services/datastore/review/review-tasks.ts";
import { REWIND_TASKS } from "../../../services/datastore/rewind/rewind-tasks.ts";
import { STORAGE_TASKS } from "../../../services/datastore/storage/storage-tasks.ts";
import { VERIFICATION_TASKS } from "../../../services/datastore/verification/verification-tasks.ts";
import { SOURCE_FILE_TASKS } from "../../../services/export/source-native/source-file-tasks.ts";
import {
  extractCopiedFiles,
  extractReprocessSource,
} from "../orchestration/reprocess/extract-reprocess-source.ts";
import { recoverDatastore } from "../pipeline/recover-datastore.ts";
import { reconcileDatastoreCommitJournals } from "./commit-journal-reconcile.ts";
import { ensureResourceIndex } from "./ensure-resource-index.ts";
import { trimDatastoreEventTrace } from "./event-trace.ts";
import { processPendingCompactions } from "./process-pending-compactions.ts";
import { loadResourceOwners } from "./resource-resolver.ts";

/** What takes the longer the more attachments a datastore has. Most tasks get the path of its folder or of a file. */
export const PACKAGE_TASKS = {
  trimDatastoreEventTrace: (datastoreDir: string) => trimDatastoreEventTrace(datastoreDir),
  reconcileDatastoreCommitJournals,
  processPendingCompactions,
  // Wraps the path in the options object that the function expects, so that callers pass a plain
  // string here too.
  ensureResourceIndex: (datastoreDir: string) => ensureResourceIndex({ datastoreDir }),
  loadResourceOwners,
  recoverDatastore,
  extractReprocessSource,
  extractCopiedFiles,
  ...INSPECTION_TASKS,
  ...HISTORY_TASKS,
  ...REWIND_TASKS,
  ...RETENTION_TASKS,
  ...VERIFICATION_TASKS,
  ...REVIEW_TASKS,
  ...STORAGE_TASKS,
  ...SOURCE_FILE_TASKS,
};

export type PackageTaskName = keyof typeof PACKAGE_TASKS;
/**
 * Reads the first parameter alone, so a task has to take all it needs in one value.
 */
export type PackageTaskInput<Name extends PackageTaskName> = Parameters<(typeof PACKAGE_TASKS)[Name]>[0];
/**
 * Strips the promise: a task that returns a promise of a number has the result type number.
 */
export type PackageTaskResult<Name extends PackageTaskName> = Awaited<
  ReturnType<(typeof PACKAGE_TASKS)[Name]>
>;
