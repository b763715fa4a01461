/*
 * Gathers file access for the main process in one class, whose methods mostly hand straight on to
 * Node or to a helper module and keep no state but a logger. System folders are asked from the app
 * facade at each call rather than remembered. `writeTextFile` writes by way of a temporary path,
 * while the synchronous and the stream writers work on the target itself. Most failures reach the
 * caller as they are; `copyFile` and `saveFileToOS` log them first and throw a new error with the
 * old one as its cause.
 */
import { constants, existsSync, mkdirSync, readdirSync, writeFileSync } from "node:fs";
import { access, mkdir, readdir, readFile, unlink, writeFile } from "node:fs/promises";
import { extname, join, normalize } from "node:path";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { getAppFacade } from "../../core/platform/app-facade.ts";
import { getCommonUserPath } from "../../core/platform/common-user-path.ts";
import { replaceContent } from "../../filesystem/atomic/replace-content.ts";
import { copyFile } from "../../libs/copy-file.ts";
import { type FileFolderItem, readFileFolderItem } from "../../libs/file-folder-item.ts";
import { hasErrorCode } from "../../libs/has-error-code.ts";
import { mapConcurrently } from "../../libs/map-concurrently.ts";
import { messageOf } from "../../libs/message-of.ts";
import { type SaveDialogOptions, showSaveDialog } from "../dialogs/show-save-dialog.ts";
import { findApplicationData } from "./application-data-location.ts";
import { getCommonPath } from "./common-path.ts";
import { createZipFromFiles } from "./create-zip-from-files.ts";
import {
  type FileFolderFilter,
  type FileFolderSort,
  filterFileFolderItems,
} from "./filter-file-folder-items.ts";
import {
  openTextWriter,
  readTextFileWithStream,
  type TextWriter,
  writeFileWithStream,
} from "./text-streams.ts";

/**
 * Covers the two outcomes for which `copyFile` does not throw: a finished copy, and a destination
 * that was there already.
 */
export interface CopyOutcome {
  /** Empty when nothing was copied. */
  readonly normalizedOutputPath: string;
  readonly success: boolean;
}

const ENTRIES_AT_ONCE = 32;

/** The files of this computer, as the older handlers work with them. */
export class FileSystemInterface {
  readonly getCommonUserPath = getCommonUserPath;
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.interface.file-system");

  /**
   * Every failure of `access` counts as absent, so an entry inside a folder that may not be
   * entered gives false too. True says nothing about the right to read or write.
   */
  async checkIfFileOrFolderExists(path: string): Promise<boolean> {
    return access(path).then(
      () => true,
      () => false,
    );
  }

  checkIfFileOrFolderExistsSync(path: string, ...segments: string[]): boolean {
    return existsSync(join(path, ...segments));
  }

  /** An entry that disappears meanwhile is left out. */
  async getContentsOfFolder(path: string): Promise<FileFolderItem[]> {
    // The names are read first and the entries afterwards, so an entry can vanish in between. A
    // missing folder still rejects, because `readdir` stands outside the catch.
    const items = await mapConcurrently(await readdir(path), ENTRIES_AT_ONCE, (name) =>
      readFileFolderItem(join(path, name)).catch((error): undefined => {
        // ENOENT falls through to undefined, which the filter below removes; any other error is
        // thrown on.
        if (!hasErrorCode(error, "ENOENT")) throw error;
      }),
    );
    return items.filter((item) => item !== undefined);
  }

  readDirectorySync(path: string): string[] {
    return readdirSync(path);
  }

  getOsAppDataPath(): string {
    return getAppFacade().app.getPath("appData");
  }

  getOsHomeUserPath(): string {
    return getAppFacade().app.getPath("home");
  }

  getCommonPath(type: string): string {
    return getCommonPath(type);
  }

  getApplicationDataLocation(keyword: string, subPath?: string | readonly string[]): Promise<string> {
    return findApplicationData(this, keyword, subPath);
  }

  readTextFile(path: string): Promise<string> {
    // Bytes that are not valid UTF-8 become replacement characters instead of an error, and a
    // leading byte order mark stays in the text.
    return readFile(path, "utf8");
  }

  readFileToBuffer(path: string): Promise<Buffer> {
    return readFile(path);
  }

  readTextFileWithStream(path: string): Promise<string> {
    return readTextFileWithStream(path);
  }

  /** A failure leaves an older file as it was. */
  async writeTextFile(path: string, text: string): Promise<void> {
    // The callback has to write to the path it is given; writing to `path` here would defeat the
    // replacement.
    await replaceContent(path, (temporary) => writeFile(temporary, text));
  }

  writeTextFileSync(path: string, text: string): void {
    writeFileSync(path, text);
  }

  writeFileWithStream(path: string, contents: string): Promise<void> {
    return writeFileWithStream(path, contents);
  }

  getWriteStream(path: string): TextWriter {
    // A file that cannot be opened does not throw here: the error shows at the next `write` or
    // `end`. The caller has to call `end`, which closes the stream.
    return openTextWriter(path);
  }

  async createFolder(path: string): Promise<void> {
    // With `recursive`, missing parents are created and an existing folder is no error, so no
    // check is needed beforehand.
    await mkdir(path, { recursive: true });
  }

  createFolderSync(path: string, ...segments: string[]): void {
    mkdirSync(join(path, ...segments), { recursive: true });
  }

  async deleteFile(path: string): Promise<void> {
    await unlink(path);
  }

  joinPaths(...segments: string[]): string {
    return join(...segments);
  }

  getFileExtension(name: string): string {
    // The dot is kept: "a.tar.gz" gives ".gz". `FileFolderFilter.extensions` expects "gz", so
    // strip the dot before using the result there.
    return extname(name);
  }

  async getFileFolderItem(item: string | Pick<FileFolderItem, "path">): Promise<FileFolderItem> {
    return readFileFolderItem(typeof item === "string" ? item : item.path);
  }

  filterFileFolderItems(
    items: readonly FileFolderItem[],
    filter?: FileFolderFilter,
    sortBy?: FileFolderSort,
    limit?: number,
  ): FileFolderItem[] {
    return filterFileFolderItems(items, filter, sortBy, limit);
  }

  /** Lets the user choose where the text goes. */
  async saveFileToOS(
    contents: string,
    { msg: _, ...options }: SaveDialogOptions = {},
  ): Promise<{ status: "success" | "cancelled" | "error"; message: string }> {
    try {
      // `msg` was split off in the parameter list and does not reach the dialog.
      const { canceled, filePath } = await showSaveDialog(options);
      if (canceled) return { status: "cancelled", message: "Cancelled" };
      if (!filePath) return { status: "error", message: "File not saved" };
      await this.writeTextFile(filePath, contents);
      return { status: "success", message: "File saved" };
    } catch (error) {
      // A dialog or write that fails rejects, while the status "error" stands for a dialog that
      // named no file. Callers have to handle both.
      this.#logger.error("FileSystemInterface > saveFileToOS() failed", { error });
      throw new Error(messageOf(error), { cause: error });
    }
  }

  /** Leaves a file that is there already as it is. */
  async copyFile(filePath: string, destinationPath: string): Promise<CopyOutcome> {
    try {
      // Tested before `normalize`, which would turn an empty destination into ".".
      if (!filePath || !destinationPath) throw new Error("filePath or destinationPath is empty");
      const normalizedOutputPath = normalize(destinationPath);
      // COPYFILE_EXCL makes an existing destination fail with EEXIST as part of the copy itself. A
      // separate test beforehand would leave a gap in which another process could create the file.
      await copyFile(filePath, normalizedOutputPath, constants.COPYFILE_EXCL);
      return { normalizedOutputPath, success: true };
    } catch (error) {
      if (hasErrorCode(error, "EEXIST")) return { normalizedOutputPath: "", success: false };
      this.#logger.error("FileSystemInterface > copyFile() failed", { error, filePath, destinationPath });
      throw new Error(messageOf(error), { cause: error });
    }
  }

  createZipFromFiles(files: readonly FileFolderItem[], outputPath: string): Promise<string> {
    return createZipFromFiles(files, outputPath);
  }

  /** Creates or empties the file; the same names give the same file. */
  async createTempFile(prefix = "temp", suffix = "tmp", options: { dir?: string } = {}): Promise<string> {
    // The parts are joined by a hyphen, not a dot: the defaults give a file named `temp-tmp`.
    const path = join(options.dir ?? getAppFacade().app.getPath("temp"), `${prefix}-${suffix}`);
    try {
      await writeFile(path, "");
      return path;
    } catch (error) {
      throw new Error(`Failed to create temp file: ${messageOf(error)}`, { cause: error });
    }
  }
}
