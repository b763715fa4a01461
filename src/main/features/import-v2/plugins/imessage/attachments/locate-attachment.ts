import { homedir } from "node:os";
import { basename, dirname, join } from "node:path";
import type { PluginContext } from "../../../framework/plugin-context.ts";
import { findInBackup, type IPhoneBackup } from "../source/iphone-backup.ts";

export interface AttachmentPath {
  /** For logs. */
  readonly relativePath: string;
  readonly physicalPath?: string;
  readonly isValid: boolean;
}

export interface AttachmentPlaces {
  /** Where the database lies. A folder of Messages that was copied brings its attachments with it. */
  readonly databasePath: string;
  readonly backup?: IPhoneBackup | undefined;
}

/** The user's own folder, as a Mac and a phone write it. */
const HOME = /^(?:~|\/var\/mobile)\//;
const MESSAGES_FOLDER = "Library/Messages/";

export async function resolveAttachmentPath(
  filename: string | null,
  { databasePath, backup }: AttachmentPlaces,
  { fsApi }: Pick<PluginContext, "fsApi">,
): Promise<AttachmentPath> {
  if (!filename) return { relativePath: "EMPTY FILENAME", isValid: false };
  const relativePath = filename.replace(HOME, "");
  const name = basename(filename);
  const stored = backup && findInBackup(backup, relativePath);
  if (backup && stored === undefined) return { relativePath: `MISSING: ${filename}`, isValid: false };
  const beside =
    relativePath.startsWith(MESSAGES_FOLDER) &&
    join(dirname(databasePath), relativePath.slice(MESSAGES_FOLDER.length));
  const candidates = stored === undefined ? [beside, join(homedir(), relativePath)] : [stored];
  for (const physicalPath of candidates) {
    if (physicalPath && (await canRead(physicalPath, fsApi))) {
      return { relativePath: `imessage-attachments/${name}`, physicalPath, isValid: true };
    }
  }
  return { relativePath: `NOT FOUND${backup ? " IN BACKUP" : ""}: ${name}`, isValid: false };
}

/** A database can name any file. Only those in the folders that this import may read are its own. */
async function canRead(path: string, fsApi: PluginContext["fsApi"]): Promise<boolean> {
  try {
    return await fsApi.exists(path);
  } catch {
    return false;
  }
}
