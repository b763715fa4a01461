/*
 * Finds the database of Apple Notes that an import is to read, in a backup or as a plain file, and
 * makes a copy of it to work on. A backup comes first; without one, the file chosen for the
 * import, the configured path and the default path are tried in this order. The copy has to pass
 * `holdsNotes` before a source is returned, so a wrong file ends in an `UnusableExportError` with
 * advice on which to choose.
 */
import { existsSync } from "node:fs";
import { basename, dirname } from "node:path";
import { copyFile } from "../../../../../libs/copy-file.ts";
import type { PluginContext, PluginInput } from "../../../framework/plugin-context.ts";
import { takeSnapshot } from "../../../shared/sqlite-source/take-snapshot.ts";
import { UnusableExportError } from "../../../shared/unusable-export-error.ts";
import { type AppleNotesPluginConfig, getDefaultNotesDbPath } from "../apple-notes-plugin-config.ts";
import { BackupAttachmentFolders } from "../attachments/backup-attachment-folders.ts";
import { type AttachmentFolders, LocalAttachmentFolders } from "../attachments/local-attachment-folders.ts";
import { openNotesBackup } from "./notes-backup.ts";
import { holdsNotes } from "./notes-database.ts";

export interface NotesSource {
  readonly isBackupMode: boolean;
  /** Where the database lies. */
  readonly sourcePath: string;
  /** Our copy of it, of which alone is read. */
  readonly snapshotPath: string;
  /** The one of both that has all notes, to be kept with the import. */
  readonly archivedPath: string;
  readonly folders: AttachmentFolders;
}

export async function openNotesSource(
  config: AppleNotesPluginConfig,
  { importInput }: PluginInput,
  context: PluginContext,
): Promise<NotesSource> {
  const { fsApi, logger } = context;
  const workFolder = fsApi.toPhysicalPath(fsApi.join(fsApi.getTempDir(), "notes"));
  // The backup and the snapshot are both given this folder, so it is made before either.
  await fsApi.mkdir(workFolder);
  const backup = config.backup && (await openNotesBackup(config.manifestDbPath, workFolder, context));
  const sourcePath = backup?.databasePath ?? findDatabase(config, importInput, context);
  fsApi.validateReadable(sourcePath);
  const snapshotPath = await takeSnapshot(sourcePath, workFolder);
  // SQLite looks for a write-ahead log beside the database, under its name with `-wal` added. The
  // log has to lie there before the copy is first opened, or the changes that are only in the log
  // would be missing.
  if (backup?.logPath) await copyFile(backup.logPath, `${snapshotPath}-wal`);
  if (!holdsNotes(snapshotPath)) throw noNotesIn(sourcePath);
  logger.info("Apple Notes preExtract complete", { sourcePath, isBackupMode: backup !== undefined });
  const folders = backup
    ? new BackupAttachmentFolders(backup)
    : new LocalAttachmentFolders(dirname(sourcePath), fsApi);
  // With a log apart, the source file alone lacks the newest changes, and only the copy has the
  // log beside it.
  const archivedPath = backup?.logPath ? snapshotPath : sourcePath;
  return { isBackupMode: backup !== undefined, sourcePath, snapshotPath, archivedPath, folders };
}

function findDatabase(
  { databasePath }: AppleNotesPluginConfig,
  { source }: PluginInput["importInput"],
  { fsApi }: PluginContext,
): string {
  // A file chosen for this import wins over the configured path. The `||` below sends an empty
  // path on to the default, just like a missing one.
  const named = source.type === "file" ? source.path : databasePath;
  const path = fsApi.toPhysicalPath(named || findDefaultPath());
  if (existsSync(path)) return path;
  throw new UnusableExportError(`Apple Notes database not found: ${path}`);
}

function findDefaultPath(): string {
  // A failure to find the default becomes an error that asks for a path, and keeps the first error
  // as its cause.
  try {
    return getDefaultNotesDbPath();
  } catch (cause) {
    throw new UnusableExportError("Apple Notes plugin requires a database path", { cause });
  }
}

function noNotesIn(path: string): UnusableExportError {
  return new UnusableExportError(
    `“${basename(path)}” is not a database of Apple Notes. On a Mac, it is the file “NoteStore.sqlite” in the folder ` +
      "“group.com.apple.notes”. For an iPhone, choose the file “Manifest.db” of its backup.",
  );
}
