/*
 * Packs chosen files and folders into one archive and reports its size, file count, hash prefix
 * and warnings. Paths are made absolute, then sources and output are checked against the real
 * locations of the vault and the standard folders before anything is written. The entries are
 * gathered first, the archive is built in a temporary file beside the target, and a rename puts it
 * in place, so a failure before that leaves an existing archive as it was. Links and unreadable
 * folders met inside a source folder become warnings, while a refused source or output ends the
 * call.
 */
import { createHash, randomUUID } from "node:crypto";
import { createReadStream } from "node:fs";
import { lstat, mkdir, realpath, rename, unlink } from "node:fs/promises";
import { dirname, join, resolve } from "node:path";
import { pipeline } from "node:stream/promises";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { getPlatformShell } from "../../core/platform/platform-shell.ts";
import type { ExecutionContext } from "../../database/context/execution-context.ts";
import { isInside } from "../../filesystem/guards/is-inside.ts";
import { realEntryLocation } from "../../filesystem/guards/real-location.ts";
import { hasErrorCode } from "../../libs/has-error-code.ts";
import { messageOf } from "../../libs/message-of.ts";
import { InputIsSymlinkError, OutputExistsError, PathOutsideAllowedRootsError } from "./archive-errors.ts";
import { type ArchiveSource, createArchive } from "./create-archive.ts";
import type { CreateZipInput, CreateZipOutput, ZipSource } from "./create-zip-schema.ts";
import { DistinctNames, entryNameOf, matchEntryNames } from "./entry-names.ts";
import { walkWithoutLinks } from "./walk-without-links.ts";

const STANDARD_FOLDERS = ["downloads", "documents", "desktop"] as const;
/**
 * Sixteen hex digits stand for the first 8 of SHA-256's 32 bytes.
 */
const HASH_PREFIX_CHARS = 16;

/** Packs files of the active vault and of the user's standard folders into archives there. */
export class ArchiveService {
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.services.archive");

  async createZip(
    input: CreateZipInput,
    context: Pick<ExecutionContext, "activeVaultPath">,
    signal?: AbortSignal,
  ): Promise<CreateZipOutput> {
    const startedAt = performance.now();
    const sources = input.sources.map((source) => ({ ...source, path: resolve(source.path) }));
    const target = resolve(input.outputPath);
    const roots = await findAllowedRoots(context);
    for (const { path } of sources) await checkSource(path, roots);
    // Comes before mkdir, so that a refused output leaves no new folders outside the roots.
    await checkOutput(target, roots);
    await mkdir(dirname(target), { recursive: true });
    // A folder may have been exchanged for a link meanwhile.
    await checkOutput(target, roots);
    if (!input.overwriteExisting && (await exists(target))) throw new OutputExistsError(target);

    // In the target's own folder, so the rename doesn't cross file systems and swaps the archive
    // in one step.
    const tmpPath = join(dirname(target), `.${randomUUID()}.tmp`);
    try {
      // Walks the sources before the temporary file exists; otherwise a source folder that holds
      // the output could pack it too.
      const { entries, warnings } = await collectEntries({ ...input, sources }, target, signal);
      const { format, compressionLevel: level } = input;
      const archive = await createArchive(tmpPath, entries, format, { zlib: { level }, signal });
      // A file that fails while being packed and is listed here doesn't end the call: it becomes a
      // warning, and fileCount covers just the files that were added.
      for (const { file, error } of archive.errors) {
        warnings.push(`Source error for ${file}: ${error.message}`);
      }
      await rename(tmpPath, target);
      const outputPath = await realpath(target);
      const contentHashPrefix = await hashPrefixOf(outputPath);
      const { totalBytes: byteCount, filesAdded } = archive;
      const fileCount = filesAdded.length;
      const warningCount = warnings.length;
      this.#logger.info("Archive created", { outputPath, byteCount, fileCount, warningCount });
      const durationMs = Math.round(performance.now() - startedAt);
      return { outputPath, byteCount, fileCount, contentHashPrefix, durationMs, warnings };
    } finally {
      await this.#removeTemporary(tmpPath);
    }
  }

  /**
   * Logs its failures instead of throwing, because an error from the finally block would hide the
   * one that stopped the archive. After a successful rename, it finds nothing to do.
   */
  async #removeTemporary(tmpPath: string): Promise<void> {
    try {
      if (!(await exists(tmpPath))) return;
    } catch (error) {
      const reason = "Failed to check archive tmp file existence during cleanup";
      this.#logger.warn(reason, { tmpPath, error: messageOf(error) });
      return;
    }
    await unlink(tmpPath).catch((error) => {
      this.#logger.warn("Failed to cleanup archive tmp file", { tmpPath, error: messageOf(error) });
    });
  }
}

async function findAllowedRoots({ activeVaultPath }: Pick<ExecutionContext, "activeVaultPath">) {
  const { application } = getPlatformShell();
  const folders = STANDARD_FOLDERS.map((name) => application.getPath(name));
  if (activeVaultPath) folders.unshift(activeVaultPath);
  // Roots are compared by real location, as sources are. A folder that can't be resolved, such as
  // a missing desktop, drops out rather than failing the call; with none left, every path is
  // refused.
  const roots = await Promise.all(folders.map((folder) => realpath(folder).catch(() => undefined)));
  return roots.filter((root) => root !== undefined);
}

async function checkSource(path: string, roots: readonly string[]): Promise<void> {
  // Follows links first, so a link that leads outside is refused for its place and one that leads
  // inside for being a link. A missing source fails here.
  const location = await realpath(path);
  if (!isInsideAny(roots, location)) throw new PathOutsideAllowedRootsError(location, roots);
  if ((await lstat(path)).isSymbolicLink()) throw new InputIsSymlinkError(path);
}

async function checkOutput(path: string, roots: readonly string[]): Promise<void> {
  // Its folders may still be missing.
  if (!isInsideAny(roots, await realEntryLocation(path))) throw new PathOutsideAllowedRootsError(path, roots);
}

function isInsideAny(roots: readonly string[], path: string): boolean {
  return roots.some((root) => isInside(root, path));
}

async function collectEntries(
  { sources, baseDir, excludeGlobs = [] }: CreateZipInput,
  target: string,
  signal?: AbortSignal,
): Promise<{ entries: ArchiveSource[]; warnings: string[] }> {
  const entries: ArchiveSource[] = [];
  const warnings: string[] = [];
  const isExcluded = matchEntryNames(excludeGlobs);
  const names = new DistinctNames();
  const add = (path: string, source: ZipSource) => {
    // The patterns are matched against the name within the archive, not the path on disk.
    const name = entryNameOf(path, source, baseDir);
    // An archive that is being replaced would otherwise grow by itself each time.
    if (path === target || isExcluded(name)) return;
    // Claimed last, so that files left out don't use up a name.
    entries.push({ type: "file", path, entryData: { name: names.claim(name) } });
  };
  for (const source of sources) {
    if (source.type === "file") {
      add(source.path, source);
      continue;
    }
    const { files, skippedLinks, unreadableFolders } = await walkWithoutLinks(source.path, signal);
    for (const path of skippedLinks) warnings.push(`Skipped symlink: ${path}`);
    for (const path of unreadableFolders) warnings.push(`Could not read directory: ${path}`);
    for (const path of files) add(path, source);
  }
  return { entries, warnings };
}

async function exists(path: string): Promise<boolean> {
  try {
    // Doesn't follow links, so an output path that holds a dangling one counts as taken.
    await lstat(path);
    return true;
  } catch (error) {
    if (hasErrorCode(error, "ENOENT")) return false;
    throw error;
  }
}

async function hashPrefixOf(path: string): Promise<string> {
  const hash = createHash("sha256");
  await pipeline(createReadStream(path), hash);
  return hash.digest("hex").slice(0, HASH_PREFIX_CHARS);
}
