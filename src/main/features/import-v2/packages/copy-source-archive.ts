/*
 * Copies what an import was read from into the data folder of its event package and tells what
 * became of each part. `copySourceArchive` is the way in and decides what a failure means: a
 * warning alone, or a warning and an error if the copy is required. Below it, `archiveSource`
 * settles the names first, then copies, then deals with skipped files, and writes the manifest
 * last. One result object is filled during the copy and is both handed to the manifest and
 * returned.
 */
import { hash } from "node:crypto";
import { join } from "node:path";
import { mapConcurrently } from "../../../libs/map-concurrently.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { PipelineContext } from "../framework/pipeline-context.ts";
import type { ArchivedSourceFile, SourceArchiveDescriptor } from "../framework/source-archive.ts";
import { ensureUniqueSourceArchiveFiles, getSourceArchiveTotalSize } from "../shared/source-archive-files.ts";
import { copyArchiveDirectory } from "./copy-archive-directory.ts";
import { copyArchiveFile } from "./copy-archive-file.ts";
import type { SourceArchiveResult } from "./source-archive-result.ts";
import { writeSourceManifest } from "./source-manifest.ts";

/**
 * Bounds the copies of single files only. A directory is handed over whole to
 * `copyArchiveDirectory`.
 */
const COPIES_AT_ONCE = 4;

/** Keeps a copy of an import's source in `data/` of its event package. Only a required copy fails the import. */
export async function copySourceArchive(
  info: SourceArchiveDescriptor | null | undefined,
  dataDir: string,
  importId: string,
  datasourceName: string,
  context: PipelineContext,
): Promise<SourceArchiveResult | undefined> {
  const { logger } = context;
  if (!info) {
    logger.debug("[SourceArchive] No source archive to copy");
    return undefined;
  }
  try {
    // The `await` matters: without it a rejected promise would leave this function past the
    // `catch`, and an optional copy would fail the import.
    return await archiveSource(info, dataDir, importId, datasourceName, context);
  } catch (error) {
    const message = messageOf(error);
    logger.error("[SourceArchive] Failed to copy source archive", error, { type: info.type });
    // Pushed before `required` is looked at, so a failed required copy leaves this warning as well
    // as the error.
    context.pushWarning({
      stage: "cleanup",
      code: "SOURCE_ARCHIVE_FAILED",
      message: `Failed to archive source data: ${message}`,
    });
    // An absent `required` counts as optional. The caller then gets the same `undefined` as for an
    // import without a source.
    if (!info.required) return undefined;
    throw new Error(`Required source archive could not be copied: ${message}`, { cause: error });
  }
}

async function archiveSource(
  info: SourceArchiveDescriptor,
  dataDir: string,
  importId: string,
  datasourceName: string,
  context: PipelineContext,
): Promise<SourceArchiveResult> {
  const { logger } = context;
  const { type, containsEmbeddedMedia, required = false } = info;
  const totalSize = getSourceArchiveTotalSize(info);
  logger.info("[SourceArchive] Copying source archive", { type, containsEmbeddedMedia, totalSize, required });
  // From here on only the renamed descriptor is used, so the manifest is given the names that the
  // copies have on disk.
  const archive = withSafeNames(info, context);
  const result = await copyContent(archive, dataDir, context);
  // Comes before the manifest because it throws for a required archive, which then gets no
  // manifest.
  if (result.filesSkipped > 0) reportSkippedFiles(result.filesSkipped, required, context);
  await writeSourceManifest(archive, result, dataDir, importId, datasourceName, context);
  logger.info("[SourceArchive] Source archive copied", {
    files: result.files.length,
    directories: result.directories.length,
    totalBytesCopied: result.totalBytesCopied,
    filesSkipped: result.filesSkipped,
  });
  return result;
}

/** Some importers take the names from whoever asked for the import. */
function withSafeNames(info: SourceArchiveDescriptor, { logger }: PipelineContext): SourceArchiveDescriptor {
  // A list of one goes in, so one entry is expected back, and the `!` relies on that.
  const rename = (file: ArchivedSourceFile) => ensureUniqueSourceArchiveFiles([file])[0]!;
  switch (info.type) {
    case "file":
    case "archive":
      return { ...info, file: rename(info.file) };
    case "directory": {
      const { dirName, sourcePath, totalSizeBytes } = info;
      // The directory passes as a file with its total size, and only the name is taken back.
      return { ...info, dirName: rename({ name: dirName, sourcePath, sizeBytes: totalSizeBytes }).name };
    }
    case "files": {
      const files = ensureUniqueSourceArchiveFiles(info.files);
      // Compares by position, which holds only while the list comes back in the same order. Names
      // a, b, a with the last one changed give a count of 1.
      const renamedCount = files.filter(({ name }, index) => name !== info.files[index]!.name).length;
      if (renamedCount > 0) {
        const message = "Source archive files contained duplicate names; applied deterministic hash suffixes";
        logger.warn(`[SourceArchive] ${message}`, { renamedCount, totalFiles: files.length });
      }
      return { ...info, files };
    }
    default:
      return info;
  }
}

async function copyContent(
  archive: SourceArchiveDescriptor,
  dataDir: string,
  context: PipelineContext,
): Promise<SourceArchiveResult> {
  const result: SourceArchiveResult = {
    files: [],
    directories: [],
    fileCount: 0,
    totalBytesCopied: 0,
    containsEmbeddedMedia: archive.containsEmbeddedMedia,
    filesSkipped: 0,
    isPartial: false,
  };
  // Nothing is copied for this type, yet the empty result still goes on to the manifest.
  if (archive.type === "manifest") return result;
  if (archive.type === "directory") {
    const { dirName, sourcePath, excludePatterns = [], required = false } = archive;
    const target = join(dataDir, dirName);
    await context.fsApi.mkdir(target);
    result.directories.push(dirName);
    const copied = await copyArchiveDirectory(sourcePath, target, excludePatterns, context, required);
    result.fileCount = copied.filesCopied;
    result.totalBytesCopied = copied.bytesCopied;
    result.filesSkipped = copied.filesSkipped;
    // The copy of a copy lacks what the first one did.
    const isSourcePartial = context.input.metadata?.isPartialSource === true;
    result.isPartial = isSourcePartial || copied.leftOut.length > 0;
    // The hash is set only if this copy alone made the archive partial. With a partial source it
    // would cover just a part of what is lacking. Sorting makes it independent of the order of the
    // walk: b, a and a, b both hash as "a\nb".
    if (!isSourcePartial && result.isPartial) {
      result.leftOut = hash("sha256", copied.leftOut.toSorted().join("\n"));
    }
    return result;
  }
  const files = archive.type === "files" ? archive.files : [archive.file];
  // Names are pushed as copies finish, so `files` need not follow the order of the input. The
  // counters are changed with no `await` in between, so copies that overlap lose no update.
  await mapConcurrently(files, COPIES_AT_ONCE, async ({ name, sourcePath, sizeBytes }) => {
    const mergesLog = archive.type === "file";
    if (await copyArchiveFile(sourcePath, join(dataDir, name), context, { mergesLog })) {
      result.files.push(name);
      result.fileCount += 1;
      // Adds the size that the descriptor states, not one measured on the copy.
      result.totalBytesCopied += sizeBytes;
    } else {
      result.filesSkipped += 1;
    }
  });
  return result;
}

function reportSkippedFiles(filesSkipped: number, required: boolean, context: PipelineContext): void {
  const message = `${filesSkipped} source file${filesSkipped === 1 ? "" : "s"} could not be archived`;
  // Ends up in the `catch` of `copySourceArchive`, so a required archive reports
  // SOURCE_ARCHIVE_FAILED in place of the warning below.
  if (required) throw new Error(message);
  context.pushWarning({ stage: "cleanup", code: "SOURCE_ARCHIVE_INCOMPLETE", message });
}
