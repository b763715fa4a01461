/*
 * Carries out what one actor asks of the virtual file system, from single reads to moves of whole
 * trees. An operation first has its path normalised and its permission checked, then lets the
 * storage layer act, and only after that records quotas and tells what was done. Copies and moves
 * share the same inner steps, so each copied file passes the quota check of a normal write. Moves
 * run in a fixed order inside a transaction: copy, look at the source again, and delete it last.
 * Private methods expect paths that are already normalised and permitted.
 */
import { buffer } from "node:stream/consumers";
import { mapConcurrently } from "../../libs/map-concurrently.ts";
import type { FileContent, FileStat, MakeDirectoryOptions } from "../adapters/storage-adapter.ts";
import { ContentHasher } from "../hashing/content-hasher.ts";
import { childPath } from "../paths/child-path.ts";
import { AlreadyExistsError, FileSystemError, InvalidPathError } from "../paths/file-system-errors.ts";
import { parseVirtualPath } from "../paths/path-parser.ts";
import { DetailedListings } from "./detailed-listings.ts";
import { FileSystemAPIFacade } from "./file-system-api-facade.ts";
import { isSameOrInside } from "./is-same-or-inside.ts";
import { deleteVerified, type VerifiedDeleteOptions, type VerifiedDeleteResult } from "./verified-delete.ts";
import { ENTRIES_AT_ONCE, walkFolder } from "./walk-folder.ts";

/**
 * Files that were passed over count in neither number; the size is in bytes.
 */
export interface CopiedFiles {
  readonly filesCopied: number;
  readonly totalSize: number;
}

/**
 * Bounds groups of files with equivalent names, not single files, as each group is copied one file
 * after another.
 */
const COPIES_AT_ONCE = 16;

/**
 * The stat is that of the walk, which lets a move compare it later with the state after copying.
 */
interface Entry {
  readonly path: string;
  readonly stat: FileStat;
}

/** Reads and changes files under virtual paths on behalf of one actor. Made anew wherever it is needed. */
export class FileSystemAPI extends DetailedListings {
  async readFile(path: string): Promise<string> {
    const file = this.permit("read", path);
    const { vfs, fai, cache } = this.infrastructure;
    const cached = cache.get(file);
    // Compared with undefined because an empty file is cached as an empty string. The cache may
    // also hold bytes, which are decoded on the way out. A hit counts as a read in the quota, but
    // has no size in its event.
    if (cached !== undefined) {
      this.#recordRead(file, { cached: true });
      return typeof cached === "string" ? cached : new TextDecoder().decode(cached);
    }
    const text = await fai.read(vfs.resolveProvider(file), file);
    // The length of the string, not the bytes on disk: "a€b" is told as 3 though it takes 5 bytes.
    this.#recordRead(file, { size: text.length, cached: false });
    return text;
  }

  async readBuffer(path: string): Promise<Uint8Array> {
    const file = this.permit("read", path);
    const { vfs, fai } = this.infrastructure;
    // The size for the event is taken before the stream is opened, so a file without a stat fails
    // here. Unlike readFile, this method doesn't ask the cache.
    const { size } = await this.#stat(file);
    const bytes = await buffer(await fai.createReadStream(vfs.resolveProvider(file), file));
    this.#recordRead(file, { size, cached: false });
    return bytes;
  }

  async writeFile(path: string, text: string): Promise<void> {
    // Quotas are kept in bytes, so the string's length won't do: "a€" has 2 characters but 4
    // bytes.
    await this.#write(this.permit("write", path), text, { size: Buffer.byteLength(text) });
  }

  async writeBuffer(path: string, bytes: Uint8Array): Promise<void> {
    await this.#write(this.permit("write", path), bytes, { size: bytes.length, type: "binary" });
  }

  async appendFile(path: string, text: string): Promise<void> {
    const file = this.permit("write", path);
    const size = Buffer.byteLength(text);
    // Checked before and recorded after the append, so that a failed append is neither counted nor
    // told.
    this.checkQuota(size);
    const { vfs, fai, quotaTracker } = this.infrastructure;
    await fai.append(vfs.resolveProvider(file), file, text);
    quotaTracker.recordWrite(this.ctx.id, size);
    this.trackOperation("append", file, { size });
  }

  async deleteFile(path: string): Promise<void> {
    const file = this.permit("delete", path);
    const { vfs, fai, quotaTracker } = this.infrastructure;
    // The size has to be read while the file is still there, as the tracker needs it to give the
    // storage back. A missing file fails at this point.
    const { size } = await this.#stat(file);
    await fai.delete(vfs.resolveProvider(file), file);
    quotaTracker.recordDelete(this.ctx.id, size);
    this.trackOperation("delete", file, { size });
  }

  async exists(path: string): Promise<boolean> {
    const permitted = this.permit("read", path);
    // A mere question: neither quota nor bus hears of it from here.
    return this.infrastructure.fai.exists(this.infrastructure.vfs.resolveProvider(permitted), permitted);
  }

  async stat(path: string): Promise<FileStat> {
    return this.#stat(this.permit("read", path));
  }

  async listDirectory(path: string): Promise<string[]> {
    const folder = this.permit("read", path);
    const { vfs, fai, quotaTracker } = this.infrastructure;
    // Returns bare names; for paths of the whole tree there is listDirectoryRecursive.
    const names = await fai.list(vfs.resolveProvider(folder), folder);
    quotaTracker.recordList(this.ctx.id);
    this.trackOperation("list", folder, { count: names.length });
    return names;
  }

  /** The paths of everything below a folder. */
  async listDirectoryRecursive(path: string): Promise<string[]> {
    const folder = this.permit("read", path);
    // No depth is given, so the walk is left unbounded from here. However many folders it visits,
    // it is recorded as one listing.
    const paths = await walkFolder(this.infrastructure, folder, (entryPath) => entryPath);
    this.infrastructure.quotaTracker.recordList(this.ctx.id);
    this.trackOperation("listRecursive", folder, { count: paths.length });
    return paths;
  }

  async createDirectory(path: string, options: MakeDirectoryOptions = {}): Promise<void> {
    const folder = this.permit("write", path);
    // Options go through as they are; without them the storage layer gets an empty object.
    await this.infrastructure.fai.mkdir(this.infrastructure.vfs.resolveProvider(folder), folder, options);
    this.trackOperation("createDirectory", folder);
  }

  async deleteDirectory(path: string, options: { readonly recursive?: boolean } = {}): Promise<void> {
    const folder = this.permit("delete", path);
    await this.infrastructure.fai.rmdir(this.infrastructure.vfs.resolveProvider(folder), folder, options);
    this.trackOperation("deleteDirectory", folder);
  }

  /** Removes a folder and makes sure that it is gone. */
  async deleteDirectoryVerified(
    path: string,
    options: VerifiedDeleteOptions = {},
  ): Promise<VerifiedDeleteResult> {
    const folder = this.normalizePath(path);
    this.infrastructure.vfs.resolveProvider(folder);
    // Both rights are needed: one to remove the folder, the other because the result may name the
    // entries that are left.
    this.checkPermission("delete", folder);
    this.checkPermission("read", folder);
    const result = await deleteVerified(this.infrastructure, folder, options);
    // A removal that failed comes back as a result with success false, and is tracked like any
    // other. The count of remaining entries is 0 also when the result names none.
    const { success, existedBefore, verifiedAbsent, attempts, retryPolicy, error, remainingEntries } = result;
    this.trackOperation("rmdirVerified", folder, {
      eventPath: options.eventPath,
      success,
      existedBefore,
      verifiedAbsent,
      attempts,
      retryPolicy,
      failureStage: error?.stage,
      remainingEntryCount: remainingEntries?.length ?? 0,
    });
    return result;
  }

  async copy(source: string, destination: string): Promise<void> {
    const [from, to] = this.#permitCopy(source, destination);
    await this.#copyFile(from, to);
  }

  async move(source: string, destination: string): Promise<void> {
    const [from, to] = this.#permitCopy(source, destination);
    // On top of the rights of a copy, a move needs the right to delete the source. It is asked for
    // before anything is written.
    this.checkPermission("delete", from);
    await this.#refuseMoveIntoItself(from, to);
    await this.transaction(async (files) => {
      // Taken before the copy, so that a change during the copy shows in the comparison after it.
      // Taken later, it would already hold the new state.
      const before = await this.#stat(from);
      await this.#copyContent(from, to);
      // The copy may lack what was written in the meantime. If the file went from 1 byte to 5,
      // deleting it would lose the newer text, so the move stops and the source stays.
      if (!isUnchanged(before, await this.#stat(from))) throw changedMeanwhile(from);
      await files.deleteFile(from);
    });
    this.trackOperation("move", from, { to });
  }

  /** Copies the files of a whole tree. Those that the destination has already are passed over or overwritten. */
  async copyDirectory(
    source: string,
    destination: string,
    { overwrite = false }: { readonly overwrite?: boolean } = {},
  ): Promise<CopiedFiles> {
    const [from, to] = this.#permitCopy(source, destination);
    // The walk is complete before the first copy, so copies that land below the source are not
    // picked up again. Folders come into being only through their files; empty ones are not
    // copied.
    return this.#copyFiles(await this.#entriesBelow(from), from, to, overwrite);
  }

  /**
   * Moves a whole tree, or nothing when the destination has one of its files with another content. After a failure
   * the copies stay, and the next attempt goes on from there.
   */
  async moveDirectory(source: string, destination: string): Promise<void> {
    const [from, to] = this.#permitCopy(source, destination);
    this.checkPermission("delete", from);
    await this.#refuseMoveIntoItself(from, to);
    // Serves twice: as the list of what to move and as the state that the source must still have
    // at the end.
    const entries = await this.#entriesBelow(from);
    // Has to come before the first change. A conflict or an entry that can't be moved then leaves
    // the destination as it was.
    const missing = await this.#findMissingFiles(entries, from, to);
    await this.transaction(async () => {
      // Recursive, so that a repeated attempt isn't stopped by folders which the earlier one made.
      await this.createDirectory(to, { recursive: true });
      for (const { path, stat } of entries) {
        if (stat.isDirectory) await this.createDirectory(rebase(path, from, to), { recursive: true });
      }
      // Not overwriting protects a file that appeared at the destination after the check. It is
      // passed over, the count falls short of the missing files, and the move fails below instead
      // of deleting the source.
      const { filesCopied } = await this.#copyFiles(missing, from, to, false);
      const areAllCopied = filesCopied === missing.length;
      // The second walk also finds entries that are new or gone, even where no copied file has
      // changed.
      if (!areAllCopied || !areUnchanged(entries, await this.#entriesBelow(from)))
        throw changedMeanwhile(from);
      await this.deleteDirectory(from, { recursive: true });
    });
    this.trackOperation("moveDirectory", from, { to });
  }

  /** Commits when the callback ends and rolls back what it recorded in the transaction when it fails. */
  async transaction<Result>(callback: (files: FileSystemAPIFacade) => Promise<Result>): Promise<Result> {
    const { transactionManager } = this.infrastructure;
    // Stands outside the try, because without a transaction there is nothing to roll back.
    const transaction = await transactionManager.begin();
    let result: Result;
    try {
      result = await callback(new FileSystemAPIFacade(this, transaction));
    } catch (error) {
      // A failed rollback is only logged, so that the caller gets the error which caused it and
      // not the one that followed.
      await transactionManager.rollback(transaction).catch((rollbackError) => {
        this.logger.error("Transaction could not be rolled back", {
          id: transaction.id,
          error: rollbackError,
        });
      });
      throw error;
    }
    // Reached only when the callback has succeeded. The caller gets the result after the commit is
    // through, and an error of the commit itself goes straight to the caller.
    await transactionManager.commit(transaction);
    return result;
  }

  /** From then on the bus tells what other programs change below the folder. */
  async watchDirectoryDetailed(path: string): Promise<void> {
    // Watching reveals what happens in the folder, hence the right to read.
    await this.infrastructure.fileWatcher.watch(this.permit("read", path));
  }

  async getVaultIdFromPath(path: string): Promise<string> {
    // Only takes the path apart. No permission is asked for, and the vault need not exist.
    const { scheme, vaultId } = parseVirtualPath(this.normalizePath(path));
    if (scheme !== "vault") throw refuseScheme("getVaultIdFromPath", scheme, path);
    if (!vaultId) throw new InvalidPathError(`Vault path missing vault ID: ${path}`, path);
    return vaultId;
  }

  /** The place below the vault's folder, which stays true when the folder is moved. */
  async getRelativePathFromVault(path: string): Promise<string> {
    const { scheme, relativePath } = parseVirtualPath(this.normalizePath(path));
    if (scheme !== "vault") throw refuseScheme("getRelativePathFromVault", scheme, path);
    return `/${relativePath}`;
  }

  /**
   * Checks both ends before either is touched, and returns the normalised paths with which the
   * callers go on. Moves add the right to delete themselves.
   */
  #permitCopy(source: string, destination: string): [from: string, to: string] {
    const from = this.normalizePath(source);
    const to = this.normalizePath(destination);
    this.checkPermission("read", from);
    this.checkPermission("write", to);
    return [from, to];
  }

  /**
   * Asks for no permission, so that inner steps can use it on paths already checked. The public
   * stat does the asking.
   */
  async #stat(path: string): Promise<FileStat> {
    return this.infrastructure.fai.stat(this.infrastructure.vfs.resolveProvider(path), path);
  }

  async #write(
    file: string,
    content: FileContent,
    details: { readonly size: number; readonly type?: "binary" },
  ): Promise<void> {
    // Order matters here: a write over the quota must not reach the disk, and one that fails there
    // must not be counted.
    this.checkQuota(details.size);
    const { vfs, fai, quotaTracker } = this.infrastructure;
    await fai.write(vfs.resolveProvider(file), file, content);
    quotaTracker.recordWrite(this.ctx.id, details.size);
    this.trackOperation("write", file, details);
  }

  /**
   * The tracker is told of the operation alone; the size appears only in the event.
   */
  #recordRead(file: string, details: { readonly size?: number; readonly cached: boolean }): void {
    this.infrastructure.quotaTracker.recordRead(this.ctx.id);
    this.trackOperation("read", file, details);
  }

  /**
   * Adds the copy event to the bare copying. A move calls #copyContent instead and tells only that
   * it moved.
   */
  async #copyFile(from: string, to: string): Promise<number> {
    const size = await this.#copyContent(from, to);
    this.trackOperation("copy", from, { to, size });
    return size;
  }

  async #copyContent(from: string, to: string): Promise<number> {
    const { vfs, fai } = this.infrastructure;
    // Finds the source and its length before the destination is written, so a missing source
    // leaves the destination intact. The length also lets the quota be checked before any byte is
    // copied.
    const source = await fai.locateSource(vfs.resolveProvider(from), from);
    const size = source.length;
    // Recorded ahead of the write, so the read stays on record even when the quota then refuses
    // the write.
    this.#recordRead(from, { size, cached: false });
    await this.#write(to, source, { size, type: "binary" });
    return size;
  }

  async #entriesBelow(folder: string): Promise<Entry[]> {
    return walkFolder(this.infrastructure, folder, (path, stat) => ({ path, stat }));
  }

  async #copyFiles(
    entries: readonly Entry[],
    from: string,
    to: string,
    overwrite: boolean,
  ): Promise<CopiedFiles> {
    const { vfs, fai } = this.infrastructure;
    // Shared by all copies that run at once.
    const copied = { filesCopied: 0, totalSize: 0 };
    const copyUnlessPresent = async (path: string) => {
      const target = rebase(path, from, to);
      if (!overwrite && (await fai.exists(vfs.resolveProvider(target), target))) return;
      // Awaited into a constant first. Adding the awaited value directly would read the old total
      // before the wait and lose what other copies add meanwhile.
      const size = await this.#copyFile(path, target);
      copied.totalSize += size;
      copied.filesCopied += 1;
    };
    // Each copy waits until it has reached the disk, which takes many together hardly longer than one. Files that may
    // be one and the same at the destination follow each other, so that the second finds the first.
    const files = entries.filter(({ stat }) => stat.isFile);
    const namesakes = Map.groupBy(files, ({ path }) => path.normalize().toLowerCase());
    await mapConcurrently([...namesakes.values()], COPIES_AT_ONCE, async (group) => {
      for (const { path } of group) await copyUnlessPresent(path);
    });
    this.trackOperation("copyDirectory", from, { to, ...copied });
    return copied;
  }

  async #refuseMoveIntoItself(from: string, to: string): Promise<void> {
    // Makes a missing source fail as missing, before the two places are compared.
    await this.#stat(from);
    if (!(await this.#reallyLiesIn(from, to))) return;
    throw new InvalidPathError(`Cannot move ${from} into itself: ${to}`, to);
  }

  /**
   * Compares physical places, because virtual paths that look different can lead to the same file,
   * for instance through a symbolic link. The path itself need not exist yet.
   */
  async #reallyLiesIn(folder: string, path: string): Promise<boolean> {
    const { vfs } = this.infrastructure;
    const physicalFolder = await vfs.getAdapter(folder).getPhysicalPath(folder);
    return isSameOrInside(await vfs.getAdapter(path).getPhysicalPath(path), physicalFolder);
  }

  /** The files that the destination does not have yet. Fails for an entry that would be lost with the source. */
  async #findMissingFiles(entries: readonly Entry[], from: string, to: string): Promise<Entry[]> {
    const { vfs, fai } = this.infrastructure;
    const files = entries.filter(({ stat }) => !stat.isDirectory);
    // Each file ends in one of three ways. If it is absent at the destination, it is returned to
    // be copied. If it is there with the same content, it is dropped from the list as done.
    // Otherwise the whole search fails.
    const missing = await mapConcurrently(files, ENTRIES_AT_ONCE, async (file) => {
      const { path, stat } = file;
      // Such an entry would not be copied, yet would vanish when the source folder is deleted.
      if (!stat.isFile) {
        throw new FileSystemError(`Neither a file nor a folder, so not moved: ${path}`, "NOT_MOVABLE", path);
      }
      const target = rebase(path, from, to);
      if (!(await fai.exists(vfs.resolveProvider(target), target))) return file;
      // Through a link, it may be the very file that is about to go.
      if (!(await this.#reallyLiesIn(from, target)) && (await this.#haveSameContent(path, target))) return;
      throw new AlreadyExistsError(`File already exists: ${target}`, target);
    });
    return missing.filter((file) => file !== undefined);
  }

  async #haveSameContent(one: string, other: string): Promise<boolean> {
    const { size } = await this.#stat(one);
    const { size: otherSize, isFile } = await this.#stat(other);
    // Unequal sizes settle it without reading either file, and a folder in the file's place is
    // never the same.
    if (!isFile || size !== otherSize) return false;
    const hasher = new ContentHasher(this.infrastructure.vfs);
    return (await hasher.computeHashStream(one)) === (await hasher.computeHashStream(other));
  }
}

/** Where an entry of one folder lies in another. */
function rebase(path: string, from: string, to: string): string {
  return childPath(to, path.slice(from.length));
}

/**
 * Compares position by position, so both lists must come from walks in the same order. A new,
 * missing or renamed entry counts as a change, as does another size or time.
 */
function areUnchanged(before: readonly Entry[], after: readonly Entry[]): boolean {
  return (
    before.length === after.length &&
    before.every(({ path, stat }, index) => {
      const now = after[index];
      return path === now?.path && isUnchanged(stat, now.stat);
    })
  );
}

function isUnchanged(before: FileStat, after: FileStat): boolean {
  return before.size === after.size && before.modified === after.modified;
}

// Whatever came after the copy was made would be deleted with the source.
function changedMeanwhile(path: string): FileSystemError {
  // Names the source, which is still in place. Copies already made are not taken back here.
  return new FileSystemError(
    `Changed while it was moved, so it was kept: ${path}`,
    "CHANGED_MEANWHILE",
    path,
  );
}

/**
 * The name of the calling method opens the message, while the full path travels with the error and
 * only its scheme is quoted.
 */
function refuseScheme(operation: string, scheme: string, path: string): InvalidPathError {
  return new InvalidPathError(`${operation}() only works with vault:// paths. Got: ${scheme}://`, path);
}
