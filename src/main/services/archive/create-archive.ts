import { once } from "node:events";
import { constants, createWriteStream } from "node:fs";
import { open } from "node:fs/promises";
import { finished, pipeline } from "node:stream/promises";
import type { Archiver, ArchiverOptions, EntryData, GlobOptions } from "archiver";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { hasErrorCode } from "../../libs/has-error-code.ts";
import { messageOf } from "../../libs/message-of.ts";
import { wait } from "../../libs/wait.ts";

export type ArchiveSource =
  | { readonly type: "file"; readonly path: string; readonly entryData?: EntryData }
  | { readonly type: "buffer"; readonly data: Buffer; readonly entryData: EntryData }
  | { readonly type: "string"; readonly data: string; readonly entryData: EntryData }
  /** Without `destPath`, the folder's content lies at the archive's root. */
  | { readonly type: "directory"; readonly path: string; readonly destPath?: string }
  | { readonly type: "glob"; readonly pattern: string; readonly options?: GlobOptions };

export type ArchiveFormat = "zip" | "tar";
export type CreateArchiveOptions = ArchiverOptions & { readonly signal?: AbortSignal };

export interface ArchiveResult {
  readonly totalBytes: number;
  /** The names of all entries, in their order. */
  readonly filesAdded: readonly string[];
  /** What could not be added. */
  readonly errors: readonly { readonly file: string; readonly error: Error }[];
}

const LONGEST_CLOSING_MS = 1000;

const logger = OTelLoggerFactory.getLogger("kestrune.services.archive");

/**
 * Writes an archive. Sources that are missing or can't be read are left out and told in the result. After a
 * failure or a cancellation, the output may hold a part of the archive.
 */
export async function createArchive(
  outputPath: string,
  sources: readonly ArchiveSource[],
  format: ArchiveFormat = "zip",
  { signal, ...writerOptions }: CreateArchiveOptions = { zlib: { level: 9 } },
): Promise<ArchiveResult> {
  const filesAdded: string[] = [];
  const errors: { file: string; error: Error }[] = [];
  const leaveOut = (file: string, error: Error) => {
    if (hasErrorCode(error, "ENOENT")) {
      logger.warn("Archive warning (ENOENT)", { outputPath, format, error: error.message });
    }
    errors.push({ file, error });
  };

  // It takes long to load, which would delay every start.
  const { TarArchive, ZipArchive } = await import("archiver");
  const archive = new { zip: ZipArchive, tar: TarArchive }[format](writerOptions);
  archive.on("entry", ({ name }) => filesAdded.push(name));
  archive.on("warning", (warning) => {
    if (!hasErrorCode(warning, "ENOENT")) archive.destroy(warning);
    else leaveOut("path" in warning ? String(warning.path) : "unknown", warning);
  });
  const output = createWriteStream(outputPath, { flush: true });
  const ending = new AbortController();
  const writing = pipeline(archive, output, { signal }).finally(() => ending.abort());
  try {
    await Promise.all([writing, addSources(archive, sources, leaveOut, ending.signal)]);
    return { totalBytes: archive.pointer(), filesAdded, errors };
  } catch (error) {
    if (!output.closed) await Promise.race([once(output, "close").catch(() => {}), wait(LONGEST_CLOSING_MS)]);
    throw signal?.aborted ? cancellationOf(signal) : error;
  }
}

async function addSources(
  archive: Archiver,
  sources: readonly ArchiveSource[],
  leaveOut: (file: string, error: Error) => void,
  ending: AbortSignal,
): Promise<void> {
  for (const source of sources) {
    if (archive.destroyed) return;
    try {
      await addSource(archive, source, ending);
    } catch (error) {
      const file = "path" in source ? source.path : "unknown";
      leaveOut(file, error instanceof Error ? error : new Error(messageOf(error)));
    }
  }
  if (!archive.destroyed) await archive.finalize();
}

async function addSource(archive: Archiver, source: ArchiveSource, ending: AbortSignal): Promise<void> {
  switch (source.type) {
    case "file":
      return addFile(archive, source.path, source.entryData ?? { name: source.path }, ending);
    case "buffer":
    case "string":
      archive.append(source.data, source.entryData);
      return;
    case "directory":
      archive.directory(source.path, source.destPath ?? false);
      return;
    case "glob":
      archive.glob(source.pattern, source.options);
      return;
    default:
      throw new Error(`Unsupported source type: ${(source as { type: unknown }).type}`);
  }
}

// One at a time, so that few files are open however many there are. A link is refused: it could lead anywhere.
async function addFile(
  archive: Archiver,
  path: string,
  entryData: EntryData,
  ending: AbortSignal,
): Promise<void> {
  await using file = await open(path, constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0));
  const stats = await file.stat();
  if (!stats.isFile()) throw new Error("This is no regular file");
  const entry = { ...entryData, stats };
  if (stats.size === 0) {
    archive.append(Buffer.alloc(0), entry);
    return;
  }
  // What is appended meanwhile would contradict the size that the archive tells.
  const content = file.createReadStream({ end: stats.size - 1, signal: ending });
  content.once("error", (error) => archive.destroy(error));
  archive.append(content, entry);
  await finished(content);
}

function cancellationOf({ reason }: AbortSignal): Error {
  return reason instanceof Error ? reason : new Error("Archive creation cancelled");
}
