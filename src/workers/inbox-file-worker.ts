/*
 * Picks one of three file tasks by its name and returns what it gives, be that a value or a
 * promise.
 */
import { sniffZip } from "../main/services/inbox/archives/sniff-zip.ts";
import { unpackExport } from "../main/services/inbox/archives/unpack-export.ts";
import { hashFile } from "../main/services/inbox/pipeline/hash-file.ts";

const TASKS = { hashFile, sniffZip, unpackExport };

export type InboxFileTasks = typeof TASKS;

export interface InboxFileTask<Name extends keyof InboxFileTasks = keyof InboxFileTasks> {
  readonly name: Name;
  readonly input: Parameters<InboxFileTasks[Name]>[0];
}

/** Whatever reads whole files of the inbox. */
export default function inboxFileWorker({ name, input }: InboxFileTask): unknown {
  // `name` may be any of the three here, so no single input type fits them all. `InboxFileTask`
  // ties the input to the name where a caller states the name.
  return TASKS[name](input as never);
}
