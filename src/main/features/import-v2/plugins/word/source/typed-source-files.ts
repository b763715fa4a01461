/*
 * Turns a chosen file, several chosen files or a folder into one list of files with a wanted
 * ending, with their sizes and the sum of these. Chosen files are checked by name before the disk
 * is asked about them, and one that doesn't fit or can't be examined ends the call with an error,
 * unless files of other kinds are to be ignored. In a folder, an entry that can't be examined is
 * logged and listed as unread, and the walk goes on. Whichever way is taken, `describe` builds the
 * result.
 */
import { readdir } from "node:fs/promises";
import type { ImportSource, ImportSourceFile } from "../../../../../../../shared/imports/import-input.ts";
import { messageOf } from "../../../../../libs/message-of.ts";
import type { PluginContext } from "../../../framework/plugin-context.ts";
import { fileInICloud } from "../../../shared/file-in-icloud.ts";
import { extractExtension } from "../../../shared/vocabulary/extract-extension.ts";

export interface TypedSourceFile {
  readonly path: string;
  readonly name: string;
  /** From the chosen folder down; of a chosen file its name. */
  readonly relativePath: string;
  readonly sizeBytes: number;
}

/** What of a folder could not be looked at: a file, or a folder with all that lies in it. */
export interface UnreadEntry {
  readonly relativePath: string;
  readonly isFolder: boolean;
  /**
   * Set only where the folder holds an iCloud entry for a wanted file and not the file itself.
   */
  readonly isInICloud?: boolean;
}

/** The files of one kind that a person has chosen, or that lie in the folder which they have chosen. */
export interface TypedSourceFiles {
  readonly mode: "single_file" | "multi_file" | "directory";
  /**
   * For several files this is the path of the first wanted one, not a folder that holds them all.
   */
  readonly rootPath: string;
  readonly files: readonly TypedSourceFile[];
  readonly totalSizeBytes: number;
  /**
   * Empty for chosen files, as one that can't be examined throws there instead.
   */
  readonly unread: readonly UnreadEntry[];
}

export interface TypedSourceOptions {
  /** Begins what is said of an unfit source. */
  readonly pluginName: string;
  /** In lower case and without dots. */
  readonly extensions: readonly string[];
  /** Whether files of other kinds among the chosen ones are refused or left out. */
  readonly multiFileNonMatchMode?: "reject" | "ignore";
}

type Context = Pick<PluginContext, "fsApi" | "cancellationToken" | "logger">;

export async function collectTypedSourceFiles(
  source: ImportSource,
  context: Context,
  options: TypedSourceOptions,
): Promise<TypedSourceFiles> {
  switch (source.type) {
    case "file":
      return collectSingleFile(source, context, options);
    case "files":
      return collectFiles(source.files, context, options);
    case "directory":
      // A source that leaves `recursive` out is walked with its subfolders; only an explicit
      // `false` keeps to the top level.
      return collectFolder(source.path, source.recursive !== false, context, options);
    default:
      throw new Error(`${options.pluginName} requires a file, files, or directory source`);
  }
}

async function collectSingleFile(
  source: ImportSourceFile,
  { fsApi }: Context,
  options: TypedSourceOptions,
): Promise<TypedSourceFiles> {
  // `||` lets an empty name, too, fall back to the last piece of the path.
  const name = source.name || fsApi.basename(source.path);
  if (!isWanted(name, options)) {
    throw new Error(`${options.pluginName} requires a ${listOf(options)} file: ${name}`);
  }
  const stats = await fsApi.stat(source.path);
  if (stats.isDirectory()) throw new Error(`${options.pluginName} requires a file, not a directory`);
  const file = { path: source.path, name, relativePath: name, sizeBytes: stats.size ?? source.size ?? 0 };
  return describe("single_file", source.path, [file]);
}

async function collectFiles(
  sources: readonly ImportSourceFile[],
  { fsApi }: Context,
  options: TypedSourceOptions,
): Promise<TypedSourceFiles> {
  const { pluginName, multiFileNonMatchMode = "reject" } = options;
  const named = sources.map((source) => ({ ...source, name: source.name || fsApi.basename(source.path) }));
  // With "a.docx" and "b.txt" chosen and only "docx" wanted, "reject" throws and names b.txt,
  // while "ignore" goes on with a.docx alone. An empty choice passes this check and fails at the
  // next one.
  const others = named.filter(({ name }) => !isWanted(name, options));
  if (others.length > 0 && multiFileNonMatchMode === "reject") {
    const names = others.map(({ name }) => name).join(", ");
    throw new Error(`${pluginName} requires ${listOf(options)} files: ${names}`);
  }
  const wanted = named.filter(({ name }) => isWanted(name, options));
  if (wanted.length === 0) throw new Error(`${pluginName} requires at least one ${listOf(options)} file`);
  const files: TypedSourceFile[] = [];
  for (const { path, name, size } of wanted) {
    // One after the other, so that the files keep the order in which they were chosen. The first
    // failure ends the whole call.
    const stats = await fsApi.stat(path);
    files.push({ path, name, relativePath: name, sizeBytes: stats.size ?? size ?? 0 });
  }
  // There is a first file here, because an empty `wanted` has thrown and each wanted file was
  // pushed.
  return describe("multi_file", files[0]!.path, files);
}

async function collectFolder(
  path: string,
  isRecursive: boolean,
  context: Context,
  options: TypedSourceOptions,
): Promise<TypedSourceFiles> {
  const walk = new FolderWalk(context, options, isRecursive);
  // Not caught, unlike the scans of subfolders: if the chosen folder itself can't be read, there
  // is nothing to import. The empty prefix makes relative paths begin with a name and not with a
  // slash.
  await walk.scanDirectory(path, "");
  const { files, unread } = walk;
  // A folder with nothing but unread entries is no error here, so that the caller can still name
  // them.
  if (files.length === 0 && unread.length === 0)
    throw new Error(`No ${listOf(options)} files found in directory`);
  const { compare } = new Intl.Collator();
  // `readdir` promises no order. The collator puts "a.docx" before "B/c.docx", where a plain
  // comparison would put the capital first.
  files.sort((one, other) => compare(one.relativePath, other.relativePath));
  return describe("directory", path, files, unread);
}

/**
 * Walks depth first, one entry at a time. All levels of the recursion push to the same two arrays,
 * so an instance serves for one walk.
 */
class FolderWalk {
  readonly files: TypedSourceFile[] = [];
  readonly unread: UnreadEntry[] = [];
  readonly #context: Context;
  readonly #options: TypedSourceOptions;
  readonly #isRecursive: boolean;

  constructor(context: Context, options: TypedSourceOptions, isRecursive: boolean) {
    this.#context = context;
    this.#options = options;
    this.#isRecursive = isRecursive;
  }

  /** Links to folders are not followed: the copy of the source leaves them out, too. */
  async scanDirectory(path: string, prefix: string): Promise<void> {
    const { fsApi, cancellationToken } = this.#context;
    cancellationToken.throwIfCancelled();
    // Must come before `readdir`, which is given the physical path and so goes past `fsApi`.
    fsApi.validateReadable(path);
    const entries = await readdir(fsApi.toPhysicalPath(path), { withFileTypes: true });
    // If a file and its iCloud entry lie side by side, the file is taken as usual and must not be
    // listed as unread as well.
    const names = new Set(entries.map(({ name }) => name));
    for (const entry of entries) {
      const { name } = entry;
      // Looked at before names with a leading dot are skipped, since iCloud's placeholders have
      // one.
      const nameInICloud = fileInICloud(name);
      if (nameInICloud && isWanted(nameInICloud, this.#options) && !names.has(nameInICloud)) {
        this.unread.push({ relativePath: prefix + nameInICloud, isFolder: false, isInICloud: true });
      }
      // Word leaves a file of this kind beside each document that is open.
      if (name.startsWith(".") || name.startsWith("~$")) continue;
      const place = { path: fsApi.join(path, name), name, relativePath: prefix + name };
      // A folder is walked whatever its ending, even "x.docx". A link counts as no directory here,
      // so it is judged by its name like a file.
      if (entry.isDirectory()) {
        if (this.#isRecursive) await this.#scanFolder(place);
      } else if (isWanted(name, this.#options)) {
        await this.#takeFile(place);
      }
    }
  }

  async #scanFolder({ path, relativePath }: Omit<TypedSourceFile, "sizeBytes">): Promise<void> {
    try {
      await this.scanDirectory(path, `${relativePath}/`);
    } catch (error) {
      this.#noteUnread({ relativePath, isFolder: true }, error);
    }
  }

  async #takeFile(place: Omit<TypedSourceFile, "sizeBytes">): Promise<void> {
    try {
      const stats = await this.#context.fsApi.stat(place.path);
      // Drops without a note what has a wanted name but is no file, such as a link "x.docx" that
      // leads to a folder.
      if (stats.isFile()) this.files.push({ ...place, sizeBytes: stats.size });
    } catch (error) {
      this.#noteUnread({ relativePath: place.relativePath, isFolder: false }, error);
    }
  }

  /**
   * A cancellation thrown deep in the walk is caught by the scan one level up. Throwing it again
   * here, at each level, carries it out of the walk instead of listing the folder as unread.
   */
  #noteUnread(entry: UnreadEntry, error: unknown): void {
    // The whole import ends when it is cancelled, or when its folder is gone.
    this.#context.cancellationToken.throwIfCancelled();
    this.#context.logger.warn("Something in the folder could not be examined", {
      ...entry,
      error: messageOf(error),
    });
    this.unread.push(entry);
  }
}

function describe(
  mode: TypedSourceFiles["mode"],
  rootPath: string,
  files: readonly TypedSourceFile[],
  unread: readonly UnreadEntry[] = [],
): TypedSourceFiles {
  // Unread entries add nothing, as their sizes aren't known.
  const totalSizeBytes = files.reduce((total, { sizeBytes }) => total + sizeBytes, 0);
  return { mode, rootPath, files, totalSizeBytes, unread };
}

const isWanted = (name: string, { extensions }: TypedSourceOptions): boolean =>
  extensions.includes(extractExtension(name) ?? "");

/** ".docx or .docm" */
const listOf = ({ extensions }: TypedSourceOptions): string =>
  extensions.map((extension) => `.${extension}`).join(" or ");
