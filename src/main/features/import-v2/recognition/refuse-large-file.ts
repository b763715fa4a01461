/*
 * Replaces a single recognised export with an obstacle when it exceeds the import size limit, and
 * passes on everything else unchanged. Packed exports are judged by their unpacked contents,
 * others by the size of their files.
 */
import type { PathNode } from "../../../../../shared/channels/filesystem.ts";
import type { RecognisedExport, Recognition } from "../../../../../shared/imports/recognition.ts";
import { findArchive } from "../archives/find-archive.ts";
import { IMPORT_SIZE_LIMIT_BYTES, isLimitless, refuseForSize } from "../shared/size-limit.ts";
import type { Wanted } from "./own-files.ts";

/** Tells of a file that is too large before its import is asked for, and what helps. */
export function refuseLargeFile(found: Recognition, importer: Wanted): Recognition {
  const [only, ...others] = found.exports;
  if (!only || others.length > 0) return found;
  // Both branches give the node to blame, or something falsy when nothing is too large.
  const large = only.isPacked ? isLargeOnceUnpacked(only, importer) && only : findLargeFile(only);
  if (!large) return found;
  const file = only.files ? `“${large.name}”` : "This file";
  return { exports: [], obstacle: refuseForSize(file, importer.id) };
}

/** Of a folder, the importer reads what it needs. */
function findLargeFile(found: RecognisedExport): PathNode | undefined {
  const { files = [found] } = found;
  // A file of exactly the limit still passes.
  return files.find(
    ({ path, size, isDirectory }) => !isDirectory && size > IMPORT_SIZE_LIMIT_BYTES && !findArchive(path),
  );
}

function isLargeOnceUnpacked({ contents }: RecognisedExport, { id, supportsDirectory }: Wanted): boolean {
  if (supportsDirectory !== false || isLimitless(id)) return false;
  // With just one file inside, the total is that file's size. Two files are never refused here,
  // however large.
  return contents?.fileCount === 1 && contents.totalBytes > IMPORT_SIZE_LIMIT_BYTES;
}
