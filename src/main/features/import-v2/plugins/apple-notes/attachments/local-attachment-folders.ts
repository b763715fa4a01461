import { readdirSync, statSync } from "node:fs";
import { join } from "node:path";
import type { PluginContext } from "../../../framework/plugin-context.ts";

/** What Notes keeps of an attachment: the file itself, and a picture of what only Notes can draw. */
export type AttachmentFolderKind = "Media" | "FallbackImages";

export interface FoundFile {
  readonly path: string;
  readonly name: string;
  readonly sizeBytes: number;
  /** Notes gives a file that was changed a new place. */
  readonly generation: string;
}

export interface AttachmentFolders {
  /** Of one account, the files that belong to this identifier. */
  listFiles(account: string, kind: AttachmentFolderKind, identifier: string): readonly FoundFile[];
  /** Whether the fallback image may stand in for a file that is too large. */
  readonly replacesLargeFiles: boolean;
  /** How the log calls a file that isn't there. */
  readonly lackOfFile: string;
}

/** Names come from the database, which could lead anywhere. */
export const isPlainName = (name: string): boolean => name !== "" && !/[/\\\0]|^\./.test(name);

/** The folders beside the database of a Mac. */
export class LocalAttachmentFolders implements AttachmentFolders {
  readonly replacesLargeFiles = false;
  readonly lackOfFile = "File not found in Media or FallbackImages";
  readonly #root: string;
  readonly #fsApi: Pick<PluginContext["fsApi"], "validateReadable">;

  constructor(root: string, fsApi: Pick<PluginContext["fsApi"], "validateReadable">) {
    this.#root = root;
    this.#fsApi = fsApi;
  }

  listFiles(account: string, kind: AttachmentFolderKind, identifier: string): FoundFile[] {
    if (!isPlainName(account) || !isPlainName(identifier)) return [];
    const parent = join(this.#root, "Accounts", account, kind);
    const folder = join(parent, identifier);
    const found = this.#list(folder).flatMap((name) => {
      const path = join(folder, name);
      const inside = this.#list(path).flatMap((file) => this.#measure(join(path, file), file, name));
      // Older versions of Notes have no folder for each change of a file.
      return inside.length > 0 ? inside : this.#measure(path, name, "");
    });
    if (found.length > 0 || kind === "Media") return found;
    return [".png", ".jpg"].flatMap((extension) =>
      this.#measure(`${folder}${extension}`, `${identifier}${extension}`, ""),
    );
  }

  #list(folder: string): string[] {
    try {
      this.#fsApi.validateReadable(folder);
      return readdirSync(folder).filter(isPlainName).sort();
    } catch {
      return [];
    }
  }

  #measure(path: string, name: string, generation: string): FoundFile[] {
    try {
      this.#fsApi.validateReadable(path);
      const found = statSync(path, { throwIfNoEntry: false });
      return found?.isFile() ? [{ path, name, generation, sizeBytes: found.size }] : [];
    } catch {
      return [];
    }
  }
}
