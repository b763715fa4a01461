import { basename } from "node:path";
import { CLAUDE } from "../../../../../shared/datasources/sources/claude.ts";
import { FILESYSTEM } from "../../../../../shared/datasources/sources/filesystem.ts";
import type { LeftOutFiles } from "../../../../../shared/imports/import-input.ts";
import { tellRefusal } from "../../../../../shared/imports/refusal.ts";
import { findArchive } from "../archives/find-archive.ts";
import { nameOfPart } from "../plugins/claude/export-parts.ts";
import { DOCUMENTS } from "./own-files.ts";
import { sortOut } from "./recognise.ts";

export interface FoundImporter {
  readonly pluginId: string;
  /** The one file or folder of an archive that it reads, if that isn't known by its name. */
  readonly member?: string;
  /** What of an archive it doesn't take. */
  readonly leftOut?: readonly LeftOutFiles[];
}

/** Which importer reads a file that nobody is there to say anything about, or why none does. Null when nobody can tell. */
export async function findImporterOf(
  path: string,
): Promise<FoundImporter | { readonly refusal: string } | null> {
  const { exports, refused } = await sortOut([path]);
  const [only, ...others] = exports;
  if (others.length > 0) {
    const names = [...new Set(exports.flatMap(({ kinds }) => kinds))].join(", ");
    return { refusal: `It holds several exports, which can only be imported one by one: ${names}` };
  }
  if (!only) return null;
  const [kind, ...otherKinds] = only.kinds;
  if (kind === undefined || otherKinds.length > 0 || only.isGuess || kind === FILESYSTEM.id) return null;
  const leftOutCount = refused.reduce((sum, { fileCount }) => sum + fileCount, 0);
  // By itself, each part would become a source.
  if (kind === CLAUDE.id && nameOfPart(basename(path))) {
    return { refusal: "It is one part of an export, which is to be imported together with the others" };
  }
  // Any program comes with a text that tells what it is for.
  if (DOCUMENTS.includes(kind) && leftOutCount > (only.fileCount ?? 0)) return null;
  const leftOut = refused.map((each) => ({
    name: each.name,
    reason: tellRefusal(each),
    fileCount: each.fileCount,
  }));
  const member = findArchive(only.paths[0]!)?.member;
  return { pluginId: kind, ...(member && { member }), ...(leftOut.length > 0 && { leftOut }) };
}
