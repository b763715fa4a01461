/*
 * Runs one of a fixed set of functions on export files, chosen by name, and hands back whatever it
 * returns or throws.
 */
import { readAccount } from "../main/features/import-v2/accounts/read-account.ts";
import { sniffZip } from "../main/features/import-v2/archives/sniff-zip.ts";
import { unpackArchive } from "../main/features/import-v2/archives/unpack-archive.ts";
import { unpackParts } from "../main/features/import-v2/archives/unpack-parts.ts";
import { countExport } from "../main/features/import-v2/recognition/count-export.ts";
import { findImporterOf } from "../main/features/import-v2/recognition/find-importer-of.ts";
import { recognise, sortOut } from "../main/features/import-v2/recognition/recognise.ts";
import { unpackExport } from "../main/services/inbox/archives/unpack-export.ts";
import { hashFile } from "../main/services/inbox/pipeline/hash-file.ts";

const TASKS = {
  countExport,
  findImporterOf,
  hashFile,
  readAccount,
  recognise,
  sniffZip,
  sortOut,
  unpackArchive,
  unpackExport,
  unpackParts,
};

/**
 * Lets callers derive the input and result types of a task from its name.
 */
export type ExportFileTasks = typeof TASKS;

/**
 * With a single name, the input narrows to the first parameter of that function.
 */
export interface ExportFileTask<Name extends keyof ExportFileTasks = keyof ExportFileTasks> {
  readonly name: Name;
  readonly input: Parameters<ExportFileTasks[Name]>[0];
}

/** Whatever looks into exports, or reads or unpacks them whole, before they are imported. */
export default function exportFileWorker({ name, input }: ExportFileTask): unknown {
  // The compiler can't match a name with its input across the union, so the cast leaves that
  // pairing to the caller.
  return TASKS[name](input as never);
}
