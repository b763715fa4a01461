import { type Dirent, readdirSync, statSync } from "node:fs";
import { liesWithin } from "../../../../../filesystem/worker/lies-within.ts";
import { messageOf } from "../../../../../libs/message-of.ts";
import type { PluginContext, UnreadReport } from "../../../framework/plugin-context.ts";
import { fileInICloud, warnOfFilesInICloud } from "../../../shared/file-in-icloud.ts";
import { fileTimesOf, isMarkdownFile, type MarkdownFileEntry } from "./markdown-file-entry.ts";

type Context = Pick<PluginContext, "fsApi" | "cancellationToken" | "pushWarning" | "reportUnread">;

export interface NotesFolder {
  readonly notes: readonly MarkdownFileEntry[];
  /** All others, by their paths from the folder down. */
  readonly otherFiles: ReadonlyMap<string, string>;
  /** The paths of notes that lie in iCloud only. */
  readonly notesInICloud: readonly string[];
  /** The names of all others that do. */
  readonly namesInICloud: ReadonlySet<string>;
}

/** Programs put the manuals of others there. The copy of the source leaves it out, too. */
export const PACKAGES_FOLDER = "node_modules";

const { compare } = new Intl.Collator("en", { numeric: true });

/**
 * Finds the notes of a folder, and what lies beside them. What can't be looked at costs only itself. Links to folders
 * aren't followed: they may lead out of the folder, or in a circle, and the copy of the source leaves them out, too.
 */
export function scanNotesFolder(folder: string, isRecursive: boolean, context: Context): NotesFolder {
  const scan = new FolderScan(folder, isRecursive, context);
  scan.scanDirectory(folder, "");
  warnOfFilesInICloud(scan.notesInICloud, context);
  return scan;
}

class FolderScan implements NotesFolder {
  readonly notes: MarkdownFileEntry[] = [];
  readonly otherFiles = new Map<string, string>();
  readonly notesInICloud: string[] = [];
  readonly namesInICloud = new Set<string>();
  readonly #root: string;
  readonly #isRecursive: boolean;
  readonly #context: Context;
  readonly #taken = new Set<string>();

  constructor(folder: string, isRecursive: boolean, context: Context) {
    this.#root = context.fsApi.toPhysicalPath(folder);
    this.#isRecursive = isRecursive;
    this.#context = context;
  }

  scanDirectory(folder: string, prefix: string): void {
    const { fsApi, cancellationToken } = this.#context;
    cancellationToken.throwIfCancelled();
    const entries = this.#list(folder, prefix);
    for (const entry of entries) {
      const nameInICloud = fileInICloud(entry.name);
      if (nameInICloud && !isMarkdownFile(nameInICloud)) this.namesInICloud.add(nameInICloud);
      else if (nameInICloud && !entries.some(({ name }) => name === nameInICloud)) {
        const relativePath = this.#nameEntry(prefix, nameInICloud);
        this.notesInICloud.push(relativePath);
        this.#context.reportUnread({ uid: relativePath });
      }
      if (entry.name.startsWith(".") || entry.name === PACKAGES_FOLDER) continue;
      const path = fsApi.join(folder, entry.name);
      const relativePath = this.#nameEntry(prefix, entry.name);
      if (entry.isDirectory()) {
        if (this.#isRecursive) this.scanDirectory(path, `${relativePath}/`);
      } else if (isMarkdownFile(entry.name)) {
        this.#takeNote(path, relativePath, entry);
      } else if (entry.isFile()) {
        this.otherFiles.set(relativePath, path);
      }
    }
  }

  #list(folder: string, prefix: string): readonly Dirent[] {
    const { fsApi } = this.#context;
    try {
      fsApi.validateReadable(folder);
      const entries = readdirSync(fsApi.toPhysicalPath(folder), { withFileTypes: true });
      return entries.sort((one, other) => compare(one.name, other.name));
    } catch (error) {
      // Without the chosen folder there is nothing to import.
      if (prefix === "") throw error;
      this.#noteUnread(`The folder “${prefix.slice(0, -1)}”`, { rootsFrom: prefix }, error);
      return [];
    }
  }

  #takeNote(absolutePath: string, relativePath: string, entry: Dirent): void {
    const path = this.#context.fsApi.toPhysicalPath(absolutePath);
    try {
      const stats = statSync(path);
      if (entry.isSymbolicLink() && !liesWithin(path, [this.#root], "read")) {
        throw new Error("It is a link that leads out of the folder");
      }
      const filename = relativePath.slice(relativePath.lastIndexOf("/") + 1);
      if (stats.isFile()) {
        const sizeBytes = stats.size;
        const fileTimes = fileTimesOf(stats);
        this.notes.push({ absolutePath, relativePath, filename, sizeBytes, fileTimes });
      }
    } catch (error) {
      // What a link leads to may lie on a drive that is unplugged.
      this.#noteUnread(`“${relativePath}”`, { uid: relativePath }, error);
    }
  }

  /** Systems encode accents in different ways, and a folder may have come from another one. */
  #nameEntry(prefix: string, name: string): string {
    const path = prefix + name.normalize("NFC");
    if (this.#taken.has(path)) return prefix + name;
    this.#taken.add(path);
    return path;
  }

  #noteUnread(what: string, report: UnreadReport, error: unknown): void {
    this.#context.reportUnread(report);
    this.#context.pushWarning({
      code: "MARKDOWN_ENTRY_UNREADABLE",
      message: `${what} could not be read`,
      details: { error: messageOf(error) },
      leftOut: { files: 1 },
    });
  }
}
