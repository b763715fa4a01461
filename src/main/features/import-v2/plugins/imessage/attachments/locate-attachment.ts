import { statSync } from "node:fs";
import { homedir } from "node:os";
import { basename, dirname, join } from "node:path";
import type { PluginContext } from "../../../framework/plugin-context.ts";
import { type BackupFiles, findInBackup } from "../../../shared/iphone-backup/backup-files.ts";

export interface AttachmentPath {
  /** For logs. */
  readonly relativePath: string;
  /** None when there is no such file. */
  readonly physicalPath?: string;
  readonly sizeBytes?: number;
}

export interface AttachmentPlaces {
  /** Where the database lies. A folder of Messages that was copied brings its attachments with it. */
  readonly databasePath: string;
  readonly backup?: BackupFiles | undefined;
}

/** The user's own folder, as a Mac and a phone write it. */
const HOME = /^(?:~|\/var\/mobile)\//;
const MESSAGES_FOLDER = "Library/Messages/";

export function resolveAttachmentPath(
  filename: string | null,
  { databasePath, backup }: AttachmentPlaces,
  { fsApi }: Pick<PluginContext, "fsApi">,
): AttachmentPath {
  if (!filename) return { relativePath: "EMPTY FILENAME" };
  const relativePath = filename.replace(HOME, "");
  const name = basename(filename);
  const stored = backup && findInBackup(backup, relativePath);
  if (backup && stored === undefined) return { relativePath: `MISSING: ${filename}` };
  const beside =
    relativePath.startsWith(MESSAGES_FOLDER) &&
    join(dirname(databasePath), relativePath.slice(MESSAGES_FOLDER.length));
  const candidates = stored === undefined ? [beside, join(homedir(), relativePath)] : [stored];
  for (const physicalPath of candidates) {
    const sizeBytes = physicalPath ? sizeOf(physicalPath, fsApi) : undefined;
    if (physicalPath && sizeBytes !== undefined) {
      return { relativePath: `imessage-attachments/${name}`, physicalPath, sizeBytes };
    }
  }
  return { relativePath: `NOT FOUND${backup ? " IN BACKUP" : ""}: ${name}` };
}

/** A database can name any file. Only those in the folders that this import may read are its own. */
function sizeOf(path: string, fsApi: PluginContext["fsApi"]): number | undefined {
  try {
    fsApi.validateReadable(path);
    const found = statSync(path, { throwIfNoEntry: false });
    return found?.isFile() ? found.size : undefined;
  } catch {
    return undefined;
  }
}
