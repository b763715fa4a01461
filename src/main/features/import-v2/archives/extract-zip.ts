import { createWriteStream, mkdirSync, utimesSync, writeFileSync } from "node:fs";
import { mkdir, rm, stat, statfs } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { pipeline } from "node:stream/promises";
import { isInside } from "../../../filesystem/guards/is-inside.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { ZipArchive, type ZipEntry } from "../shared/zip-archive.ts";
import { isSafeEntryName, nameOfEntry } from "./entry-name.ts";
import { listPackedFiles } from "./list-packed-files.ts";
import { ZipExtractionError } from "./zip-extraction-error.ts";

const GB = 1024 ** 3;
/** No export packs its text so tightly. What stays small may. */
const MOST_GROWTH = 100;
const HARMLESS_BYTES = GB;
/** An archive may hold a hundred thousand such files, each of which would take a stream of its own. */
const SMALL_BYTES = 1024 * 1024;
/** Archives begin to count in 1980. Those that tell no time have the very first day. */
const NO_TIME = Date.UTC(1980, 0, 3);
/** What an archive leaves free on the disk. */
const SPARED_BYTES = GB;

interface ExtractionOptions {
  /** By the names of the files. Without it, all are unpacked. */
  readonly isWanted?: (name: string) => boolean;
  /** An archive of which more would be unpacked is refused. */
  readonly mostBytes?: number | undefined;
  readonly tellProgress?: (done: number, total: number) => void;
}

/** Unpacks an archive into a folder of its own, in place of what is there. Answers where its content lies. */
export async function extractZip(
  zipPath: string,
  folder: string,
  { isWanted = () => true, mostBytes = Number.POSITIVE_INFINITY, tellProgress }: ExtractionOptions = {},
): Promise<string> {
  // Importers call the folder by its name when something is wrong with it, and people know that of the file.
  const destination = join(folder, basename(zipPath));
  const archive = await openArchive(zipPath);
  try {
    const packed = listPackedFiles(archive);
    requireSafeNames(packed, destination, zipPath);
    const files = packed.filter((file) => isWanted(nameOfEntry(file)));
    if (files.length === 0)
      throw new ZipExtractionError(`Archive "${zipPath}" contained no extractable files`);
    await rm(folder, { recursive: true, force: true });
    await mkdir(destination, { recursive: true });
    await requireRoom(files, { destination, zipPath, mostBytes });
    for (const [index, file] of files.entries()) {
      tellProgress?.(index, files.length);
      await extract(archive, file, { destination, zipPath });
    }
    return destination;
  } finally {
    archive.close();
  }
}

async function openArchive(zipPath: string): Promise<ZipArchive> {
  try {
    return await ZipArchive.open(zipPath);
  } catch (error) {
    throw new ZipExtractionError(`Cannot open archive "${zipPath}": ${messageOf(error)}`, { cause: error });
  }
}

/** Before anything is written: one bad name is reason enough to trust none. */
function requireSafeNames(files: readonly ZipEntry[], destination: string, zipPath: string): void {
  for (const file of files) {
    const name = nameOfEntry(file);
    const target = join(destination, name);
    if (isSafeEntryName(name) && target !== destination && isInside(destination, target)) continue;
    throw new ZipExtractionError(`Rejected unsafe entry path "${name}" in archive "${zipPath}"`);
  }
}

/** Reading an entry fails as soon as it turns out larger than it says. */
async function requireRoom(
  files: readonly ZipEntry[],
  { destination, zipPath, mostBytes }: Record<"destination" | "zipPath", string> & { mostBytes: number },
): Promise<void> {
  const neededBytes = files.reduce((sum, { sizeBytes }) => sum + sizeBytes, 0);
  if (neededBytes > mostBytes) throw new ZipExtractionError(`Archive "${zipPath}" is too large`);
  const { size } = await stat(zipPath);
  if (neededBytes > HARMLESS_BYTES && neededBytes > size * MOST_GROWTH) {
    throw new ZipExtractionError(`Archive "${zipPath}" would grow beyond all measure`);
  }
  const { bavail, bsize } = await statfs(destination);
  if (neededBytes + SPARED_BYTES > bavail * bsize) {
    throw Object.assign(new Error(`No room to unpack "${zipPath}"`), { code: "ENOSPC" });
  }
}

async function extract(
  archive: ZipArchive,
  file: ZipEntry,
  { destination, zipPath }: { readonly destination: string; readonly zipPath: string },
): Promise<void> {
  const name = nameOfEntry(file);
  const target = join(destination, name);
  mkdirSync(dirname(target), { recursive: true });
  async function* decode() {
    try {
      yield* archive.read(file);
    } catch (error) {
      const message = `Failed to decode entry "${name}" in "${zipPath}" (archive may be encrypted or corrupt): ${messageOf(error)}`;
      throw new ZipExtractionError(message, { cause: error });
    }
  }
  if (file.sizeBytes > SMALL_BYTES) {
    await pipeline(decode, createWriteStream(target));
  } else {
    const chunks: Buffer[] = [];
    for await (const chunk of decode()) chunks.push(chunk);
    writeFileSync(target, Buffer.concat(chunks));
  }
  const time = file.raw.getLastModDate();
  if (time.getTime() > NO_TIME) utimesSync(target, time, time);
}
