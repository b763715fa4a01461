import { createWriteStream, mkdirSync } from "node:fs";
import { basename, dirname, join, relative, resolve, sep } from "node:path";
import { pipeline } from "node:stream/promises";
import { messageOf } from "../../../../libs/message-of.ts";
import type { CancellationToken } from "../../framework/cancellation-token.ts";
import { isCutOff } from "../../shared/sqlite-source/is-cut-off.ts";
import { takeSnapshot } from "../../shared/sqlite-source/take-snapshot.ts";
import { UnusableExportError } from "../../shared/unusable-export-error.ts";
import { ZipArchive } from "../../shared/zip-archive.ts";
import { isBackupDatabase, isMacOSStore, walkDirectories } from "./address-book-files.ts";

const isAddressBook = (name: string): boolean => isMacOSStore(name) || isBackupDatabase(name);

/** Takes the address books out of an archive. Pictures and settings stay in it. */
export async function unpackAddressBooks(
  archivePath: string,
  target: string,
  cancellationToken: Pick<CancellationToken, "throwIfCancelled">,
): Promise<void> {
  let archive: ZipArchive | undefined;
  try {
    archive = await ZipArchive.open(archivePath);
    for (const entry of archive.entries) {
      cancellationToken.throwIfCancelled();
      if (entry.isFolder || !isAddressBook(basename(entry.path).replace(/-(?:wal|journal)$/, ""))) continue;
      const path = resolve(target, entry.path);
      if (!path.startsWith(target + sep)) throw new Error(`"${entry.path}" leads out of the archive`);
      mkdirSync(dirname(path), { recursive: true });
      await pipeline(archive.read(entry), createWriteStream(path));
    }
  } catch (cause) {
    cancellationToken.throwIfCancelled();
    throw new UnusableExportError(`Failed to extract .abbu archive: ${messageOf(cause)}`, { cause });
  } finally {
    archive?.close();
  }
}

/** Copies the address books below a folder, as they are at this moment. Returns what could not be read. */
export async function copyAddressBooks(
  source: string,
  target: string,
  cancellationToken: Pick<CancellationToken, "throwIfCancelled">,
): Promise<string[]> {
  const problems: string[] = [];
  const unreadableFolder = (path: string) =>
    problems.push(`The folder ${relative(source, path) || "itself"} could not be read`);
  // All are found before the first is copied: the target may lie within the source.
  for (const { path, files } of Array.from(walkDirectories(source, unreadableFolder))) {
    for (const name of files.filter(isAddressBook)) {
      cancellationToken.throwIfCancelled();
      try {
        await takeSnapshot(join(path, name), join(target, relative(source, path)), name);
        if (await isCutOff(join(path, name))) {
          problems.push(`${relative(source, join(path, name))} was cut off, so a part of it is missing`);
        }
      } catch (error) {
        problems.push(`${relative(source, join(path, name))} could not be read: ${messageOf(error)}`);
      }
    }
  }
  return problems;
}
