import { statSync } from "node:fs";
import { basename } from "node:path";
import { type BackupFile, pathInBackup } from "../../../shared/iphone-backup/backup-files.ts";
import type { AttachmentFolderKind, AttachmentFolders, FoundFile } from "./local-attachment-folders.ts";

/** Such as "Accounts/LocalAccount/Media/<identifier>/1_<change>/photo.jpg". */
const ATTACHMENT_PATH = /^accounts\/([^/]+)\/(media|fallbackimages)\/([^/.]+)[/.]/i;

/** The same folders in the backup of a phone, where each file lies under a hash. */
export class BackupAttachmentFolders implements AttachmentFolders {
  readonly replacesLargeFiles = true;
  readonly lackOfFile = "Attachment file not found in backup manifest";
  readonly #folder: string;
  readonly #files = new Map<string, BackupFile[]>();

  constructor({ folder, files }: { readonly folder: string; readonly files: readonly BackupFile[] }) {
    this.#folder = folder;
    for (const file of files) {
      const [, account, kind, identifier] = ATTACHMENT_PATH.exec(file.relativePath) ?? [];
      if (!account || !kind || !identifier) continue;
      const key = keyOf(account, kind, identifier);
      const others = this.#files.get(key);
      if (others) others.push(file);
      else this.#files.set(key, [file]);
    }
  }

  listFiles(account: string, kind: AttachmentFolderKind, identifier: string): FoundFile[] {
    return (this.#files.get(keyOf(account, kind, identifier)) ?? []).flatMap((file) => {
      const path = pathInBackup(this.#folder, file);
      const found = statSync(path, { throwIfNoEntry: false });
      const [, , , , ...place] = file.relativePath.split("/");
      const name = place.at(-1) ?? basename(file.relativePath);
      const generation = place.length > 1 ? place[0]! : "";
      // The manifest lists folders, too.
      return found?.isFile() ? [{ path, name, generation, sizeBytes: found.size }] : [];
    });
  }
}

const keyOf = (...parts: readonly string[]): string => parts.join("/").toLowerCase();
