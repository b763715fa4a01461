import { createHash, randomUUID } from "node:crypto";
import { messageOf } from "../../../../libs/message-of.ts";
import type { PluginContext } from "../../framework/plugin-context.ts";
import {
  CLEAR_TEXT_BOOKMARK_FILES,
  ENCRYPTED_BOOKMARK_FILES,
} from "../../orchestration/discovery/bookmark-files.ts";
import type { BookmarkFileName } from "./chromium-bookmark-tree.ts";
import { buildSourceScopeUid } from "./source-uids.ts";

const BACKUP_FILE = "Bookmarks.bak";

/** For people. */
const NAMES: Readonly<Record<BookmarkFileName, string>> = {
  Bookmarks: "Bookmarks on this computer",
  AccountBookmarks: "Bookmarks of your account",
};

export interface ChromiumFileStatus {
  readonly fileName: string;
  readonly status:
    | "snapshot"
    | "parsed"
    | "malformed"
    | "unreadable"
    | "missing"
    | "skipped"
    | "encrypted-unsupported";
  readonly path?: string;
  readonly snapshotPath?: string;
  readonly archiveName?: string;
  readonly sizeBytes?: number;
  readonly sha256?: string;
  /** ISO 8601. */
  readonly mtime?: string;
  readonly error?: string;
}

export interface ChromiumFileSnapshot {
  readonly sourceFile: BookmarkFileName;
  readonly originalPath: string;
  readonly snapshotPath: string;
  readonly archiveName: string;
  readonly sizeBytes: number;
  readonly sha256: string;
  readonly mtime: Date;
  /** Empty once it is parsed. */
  rawContent: string;
}

/** A profile's folder, or the files that an earlier import has kept of one. */
export type BookmarkSource =
  | { readonly mode: "profile-directory"; readonly path: string }
  | {
      readonly mode: "archived-files";
      readonly files: readonly { readonly path: string; readonly name: string; readonly size: number }[];
    };

type FsApi = PluginContext["fsApi"];

/** Copies the bookmark files, which the browser may replace at any moment, and tells what became of each. */
export class BookmarkFileSnapshots {
  readonly fileStatuses: ChromiumFileStatus[] = [];
  readonly encryptedFiles: ChromiumFileStatus[] = [];
  readonly archiveFiles: ChromiumFileSnapshot[] = [];

  async take(source: BookmarkSource, context: PluginContext): Promise<void> {
    const { fsApi, cancellationToken } = context;
    const candidates = await resolveClearTextCandidates(source, fsApi, this.fileStatuses);
    if (source.mode === "profile-directory") {
      this.encryptedFiles.push(...(await detectEncryptedFiles(source.path, fsApi)));
      await this.#recordBackupFileStatus(source.path, fsApi);
    }
    for (const fileName of CLEAR_TEXT_BOOKMARK_FILES) {
      cancellationToken.throwIfCancelled();
      const path = candidates.get(fileName);
      if (path === undefined) this.#recordMissingFile(fileName, source, context);
      else await this.#snapshotClearTextFile(fileName, path, context);
    }
  }

  recordParseStatus({ sourceFile }: ChromiumFileSnapshot, isImportable: boolean): void {
    const index = this.fileStatuses.findIndex(
      ({ fileName, status }) => fileName === sourceFile && status === "snapshot",
    );
    this.fileStatuses[index] = {
      ...this.fileStatuses[index]!,
      status: isImportable ? "parsed" : "malformed",
    };
  }

  async #recordBackupFileStatus(profilePath: string, fsApi: FsApi): Promise<void> {
    const path = fsApi.join(profilePath, BACKUP_FILE);
    if (!(await isThere(path, fsApi))) return;
    const error = "Backup bookmark file is detected but not imported in v1.";
    this.fileStatuses.push({ fileName: BACKUP_FILE, status: "skipped", path, error });
  }

  #recordMissingFile(
    fileName: BookmarkFileName,
    source: BookmarkSource,
    { fsApi, knownBlocks, reportUnread }: PluginContext,
  ): void {
    const uid = buildSourceScopeUid(fileName);
    const isProfile = source.mode === "profile-directory";
    this.fileStatuses.push({
      fileName,
      status: "missing",
      ...(isProfile && { path: fsApi.join(source.path, fileName) }),
    });
    // The browser may keep these bookmarks where only it can read them by now.
    if (knownBlocks?.find(uid)) reportUnread({ uid, missingPart: NAMES[fileName] });
  }

  async #snapshotClearTextFile(
    sourceFile: BookmarkFileName,
    originalPath: string,
    context: PluginContext,
  ): Promise<void> {
    const { fsApi } = context;
    const original = await fsApi.stat(originalPath).catch((error: unknown) => messageOf(error));
    if (typeof original === "string" || original.isDirectory()) {
      const error =
        typeof original === "string" ? original : "Expected a bookmark file but found a directory.";
      this.#recordUnreadableFile(sourceFile, originalPath, error, context);
      return;
    }
    const folder = fsApi.join(fsApi.getTempDir(), "chromium-bookmarks", randomUUID());
    await fsApi.makeDirectory(folder);
    const copy = fsApi.join(folder, sourceFile);
    try {
      await fsApi.copyFile(originalPath, copy);
      const rawContent = await fsApi.readFile(copy);
      const described = {
        snapshotPath: fsApi.toPhysicalPath(copy),
        archiveName: sourceFile,
        sizeBytes: (await fsApi.stat(copy)).size,
        sha256: createHash("sha256").update(rawContent).digest("hex"),
      };
      const { mtime } = original;
      this.archiveFiles.push({ sourceFile, originalPath, ...described, mtime, rawContent });
      this.fileStatuses.push({
        fileName: sourceFile,
        status: "snapshot",
        path: originalPath,
        ...described,
        mtime: mtime.toISOString(),
      });
    } catch (error) {
      this.#recordUnreadableFile(sourceFile, originalPath, messageOf(error), context);
    }
  }

  #recordUnreadableFile(
    fileName: BookmarkFileName,
    path: string,
    error: string,
    { pushWarning, reportUnread }: PluginContext,
  ): void {
    this.fileStatuses.push({ fileName, status: "unreadable", path, error });
    reportUnread({ uid: buildSourceScopeUid(fileName) });
    pushWarning({
      code: "CHROMIUM_BOOKMARKS_FILE_UNREADABLE",
      message: `Could not read Chromium bookmark file ${fileName}.`,
      details: { sourcePath: path, error },
    });
  }
}

/** Where each bookmark file lies that the source has. Other files among archived ones are noted as skipped. */
export async function resolveClearTextCandidates(
  source: BookmarkSource,
  fsApi: FsApi,
  skipped: ChromiumFileStatus[] = [],
): Promise<ReadonlyMap<BookmarkFileName, string>> {
  const candidates = new Map<BookmarkFileName, string>();
  if (source.mode === "profile-directory") {
    for (const fileName of CLEAR_TEXT_BOOKMARK_FILES) {
      const path = fsApi.join(source.path, fileName);
      if (await isThere(path, fsApi)) candidates.set(fileName, path);
    }
    return candidates;
  }
  for (const { path, name, size: sizeBytes } of source.files) {
    const fileName = fsApi.basename(name || path);
    const supported = sourceFileFromName(fileName);
    if (supported) candidates.set(supported, path);
    else {
      const error = "Archived file is not a supported Chromium bookmark filename.";
      skipped.push({ fileName, status: "skipped", path, sizeBytes, error });
    }
  }
  return candidates;
}

/** The browser's encrypted files are told, never read. */
export async function detectEncryptedFiles(
  profilePath: string,
  fsApi: FsApi,
): Promise<readonly ChromiumFileStatus[]> {
  const found: ChromiumFileStatus[] = [];
  for (const fileName of ENCRYPTED_BOOKMARK_FILES) {
    const path = fsApi.join(profilePath, fileName);
    if (await isThere(path, fsApi)) found.push({ fileName, status: "encrypted-unsupported", path });
  }
  return found;
}

const sourceFileFromName = (name: string): BookmarkFileName | undefined =>
  CLEAR_TEXT_BOOKMARK_FILES.find((each) => each === name);

const isThere = (path: string, fsApi: FsApi): Promise<boolean> => fsApi.exists(path).catch(() => false);
