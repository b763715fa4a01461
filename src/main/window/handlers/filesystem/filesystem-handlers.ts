/*
 * Answers the window's requests about files, folders, dialogs and local models. Each channel is
 * tied to a method here or to one of two helpers, for model files and for datastore files. Methods
 * of this class parse the unknown payload with a zod schema before they touch the disk or open a
 * dialog that depends on it. Failures then go one of two ways: many requests log them and answer
 * undefined, while saving and writing let them reject the call. The window therefore has to handle
 * both.
 */
import { stat } from "node:fs/promises";
import { extname, isAbsolute, join, normalize } from "node:path";
import { z } from "zod";
import {
  type CopyAnswer,
  type FileMetadata,
  type FileSelection,
  FilesystemIpcChannel,
  type PathValidation,
  type SelectedPaths,
} from "../../../../../shared/channels/filesystem.ts";
import type { EncodedAnswer } from "../../../../../shared/encoded-answer.ts";
import type { SaveDialogOptions } from "../../../../shell/api/dialogs.ts";
import { DIContainer } from "../../../core/container/di-container.ts";
import { ServiceTokens } from "../../../core/container/service-tokens.ts";
import { BaseIpcHandler } from "../../../core/events/base-ipc-handler.ts";
import {
  type HandlerConfig,
  HandlerDomain,
  type HandlerMetadata,
} from "../../../core/events/handler-family.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { findArchive } from "../../../features/import-v2/archives/find-archive.ts";
import { createSystemFileSystemAPI } from "../../../filesystem/api/create-system-file-system-api.ts";
import { replaceContent } from "../../../filesystem/atomic/replace-content.ts";
import { getFileSystemInfrastructure } from "../../../filesystem/infrastructure/initialize-file-system.ts";
import { buildLocalFileUrl } from "../../../filesystem/paths/local-file-url.ts";
import { toSystemPath } from "../../../filesystem/worker/system-path.ts";
import { registerColumnFilterStrategies } from "../../../libs/column-filters/register-column-filter-strategies.ts";
import { copyFile } from "../../../libs/copy-file.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { describePath } from "../../../libs/read-folder-tree.ts";
import type { LocalLlamaStatusSnapshot } from "../../../services/embeddings/local-llama-status-store.ts";
import { SystemCapabilities } from "../../../services/platform-capabilities/system-capabilities.ts";
import { DatastoreFileBrowser } from "../../datastore-files/datastore-file-browser.ts";
import { copyFileToClipboard } from "../../files/copy-file-to-clipboard.ts";
import { FileDialog } from "../../files/file-dialog.ts";
import { PRODUCT_SCHEME } from "../../links/product-scheme.ts";
import type { OlderResult } from "../older-channels.ts";
import { readRequest } from "../read-request.ts";
import { requestFullDiskAccess } from "./full-disk-access.ts";
import { getExecutionContext } from "./get-execution-context.ts";
import { LocalModelFiles } from "./local-model-files.ts";
import { locateSourcePath } from "./locate-source-path.ts";
import { validateFolder } from "./validate-folder.ts";

/**
 * On success, data is the address of a kept profile picture or the path of a saved file; writing a
 * text leaves it out. It is null when the user chose no place to save.
 */
interface StateAnswer {
  readonly state: "success" | "error";
  readonly message?: string;
  readonly data?: string | null;
}

/**
 * Reported while no status store is bound, so the window gets the same shape either way.
 */
const NO_EMBEDDING_MODEL: LocalLlamaStatusSnapshot = {
  loaded: false,
  modelName: null,
  lastError: null,
  rssBytes: null,
  loadedAt: null,
};

const PathSchema = z.object({ path: z.string().min(1) });
/**
 * The datasource and file name may be null as well as absent. A limit of 0 entries is refused, so
 * leaving it out is the way to ask for none.
 */
const SourcePathSchema = PathSchema.extend({
  datasource: z.string().nullish(),
  fileName: z.string().nullish(),
  mostEntries: z.int().positive().optional(),
});
// Some systems' dialogs read extensions as patterns.
const ExtensionSchema = z.string().regex(/^(?:\*|[\p{L}\p{N}_+.-]+)$/u);
/**
 * Strict objects refuse unknown keys instead of dropping them: a request with defaultPath fails
 * here and no dialog opens.
 */
const FolderSelectionSchema = z.strictObject({ multiple: z.boolean().optional() });
const FileSelectionSchema: z.ZodType<FileSelection> = z.strictObject({
  title: z.string().min(1).optional(),
  multiple: z.boolean().optional(),
  filters: z
    .array(z.strictObject({ name: z.string().min(1), extensions: z.array(ExtensionSchema).min(1) }))
    .optional(),
});
/**
 * Only absolute paths pass, by the rules of the platform that runs the code. An empty content is
 * allowed and gives an empty file.
 */
const WriteSchema = z.object({ path: z.string().refine(isAbsolute), content: z.string() });
/**
 * Each field may be left out, so an empty object is a valid request. Unknown keys are dropped here
 * and not refused, unlike in the selections above.
 */
const SaveOptionsSchema: z.ZodType<SaveDialogOptions> = z
  .object({
    title: z.string(),
    defaultPath: z.string(),
    buttonLabel: z.string(),
    nameFieldLabel: z.string(),
    message: z.string(),
    filters: z.array(z.object({ name: z.string(), extensions: z.array(z.string()) })),
    properties: z.array(z.enum(["createDirectory", "showOverwriteConfirmation"])),
  })
  .partial();

/** Answers what the window asks about files and folders of this computer. */
export class FilesystemHandlers extends BaseIpcHandler {
  /**
   * Filled by getInstance on its first call. Instances from createInstance are not kept here.
   */
  static #instance: FilesystemHandlers | undefined;

  readonly domain = HandlerDomain.FILESYSTEM;
  readonly logger = OTelLoggerFactory.getLogger("kestrune.handlers.filesystem");
  /**
   * Read once while the instance is built, so the global must be set before that.
   */
  readonly fileSystem = globalThis.INTERFACE_API.INTERFACE_FILE_SYSTEM;
  /**
   * Class fields are initialised in their written order, and both helpers take the logger, so it
   * has to stay above them.
   */
  readonly #modelFiles = new LocalModelFiles(this.logger);
  readonly #datastoreFiles = new DatastoreFileBrowser(
    getExecutionContext,
    getFileSystemInfrastructure,
    this.logger,
  );

  constructor(config: HandlerConfig) {
    super(config);
    // Runs for each instance that is built, so the registration has to bear being repeated.
    registerColumnFilterStrategies();
  }

  static getMetadata(): HandlerMetadata {
    return { domain: HandlerDomain.FILESYSTEM, dependencies: [HandlerDomain.SYSTEM], requiredServices: [] };
  }

  /**
   * Only the first call's config counts; later calls get the same instance whatever they pass.
   */
  static getInstance(config: HandlerConfig): FilesystemHandlers {
    FilesystemHandlers.#instance ??= new FilesystemHandlers(config);
    return FilesystemHandlers.#instance;
  }

  createInstance(config: HandlerConfig): FilesystemHandlers {
    return new FilesystemHandlers(config);
  }

  /**
   * Payloads arrive here as unknown. The methods of this class read them through the schemas
   * above, while the model and datastore helpers are handed them just as they came.
   */
  override registerHandlers(): void {
    const channels = FilesystemIpcChannel;
    const models = this.#modelFiles;
    this.#answer(channels.SELECT_FOLDER, (selection) => this.#selectFolder(selection));
    this.#answer(channels.SELECT_FILES, (selection) => this.#selectFiles(selection));
    this.#answer(channels.SELECT_AND_SAVE_EMBEDDING_MODEL, (user) => models.selectAndSaveEmbeddingFile(user));
    this.#answer(channels.SELECT_AND_SAVE_GEMMA_MODEL, (user) => models.selectAndSaveGemmaFile(user));
    this.#answer(channels.SELECT_AND_SAVE_UTILITY_MODEL, (user) => models.selectAndSaveUtilityFile(user));
    this.#answer(channels.SELECT_UTILITY_MODEL, () => models.selectUtilityGgufFile());
    this.#answer(channels.VALIDATE_AND_SAVE_UTILITY_MODEL, (choice) =>
      models.validateAndSaveUtilityGgufFile(choice),
    );
    this.#answer(channels.GET_EMBEDDING_STATUS, () => ({ ok: true, status: readEmbeddingStatus() }));
    this.#answer(channels.CLEAR_EMBEDDING_STATUS, () => {
      // Without a store there is nothing to clear, and the answer is still ok.
      findEmbeddingStatusStore()?.clear();
      return { ok: true };
    });
    this.#answer(channels.VALIDATE_PATH, (source) => this.#validatePath(source));
    this.#answer(channels.GET_FILE_METADATA, (file) => this.#getFileMetadata(file));
    this.#answer(channels.COPY_FILE, (file) => this.#copyFile(file));
    this.#answer(channels.CHOOSE_IMAGE, () => this.#chooseImage());
    this.#answer(channels.SAVE_FILE, (file) => this.#saveFile(file));
    this.#answer(channels.SHOW_SAVE_DIALOG, (options) => this.#showSaveDialog(options));
    this.#answer(channels.WRITE_FILE, (file) => this.#writeFile(file));
    this.#answer(channels.ASK_FOR_PERMISSION, () =>
      this.#orNothing("Failed to ask for permission", () => SystemCapabilities.openFullDiskAccessSettings()),
    );
    this.#answer(channels.ACCESS_PERMISSION, () =>
      this.#orNothing("Failed to check full disk access", () => requestFullDiskAccess(this.logger)),
    );
    const datastores = this.#datastoreFiles;
    this.#answer(channels.GET_WINDOW_URL, (file) => datastores.getWindowUrl(file));
    this.#answer(channels.LIST_DIRECTORY_TREE, (folder) => datastores.listDirectoryTree(folder));
    this.#answer(channels.LIST_DATASTORE_RESOURCES, (datastore) =>
      datastores.listDatastoreResources(datastore),
    );
    this.#answer(channels.LIST_EVENT_FILES, (event) => datastores.listEventFiles(event));
    this.#answer(channels.GET_CSV_PREVIEW, (event) => datastores.getCsvPreview(event));
  }

  /**
   * The type parameter binds the handler's result to its channel, so an answer of the wrong shape
   * fails to compile. The event is dropped because no handler here uses it.
   */
  #answer<Channel extends string>(
    channel: Channel,
    handler: (payload: unknown) => OlderResult<Channel>,
  ): void {
    this.registerHandler(channel, (_event, payload) => handler(payload));
  }

  #selectFolder(payload: unknown) {
    return this.#orNothing("Failed to select folder", () => {
      // A missing payload means the defaults. Several folders may be chosen unless the request
      // says otherwise, whereas the choice of files defaults to one.
      const { multiple = true } = readRequest(FolderSelectionSchema, payload ?? {});
      return FileDialog.showOpenDialog({ title: "Select Folder", files: false, multiple, showHidden: false });
    });
  }

  #selectFiles(payload: unknown): Promise<SelectedPaths | undefined> {
    return this.#orNothing("Failed to select files", async () => {
      const { multiple = false, ...selection } = readRequest(FileSelectionSchema, payload ?? {});
      const title = multiple ? "Select Files" : "Select File";
      // The order of the spread matters: a title in the request replaces the default one, but
      // files stays true whatever is asked. With { multiple: true, title: "Exports" } the dialog
      // is called "Exports" and allows several files. A null from the dialog becomes undefined, as
      // the channel's type wants.
      return (await FileDialog.showOpenDialog({ title, ...selection, multiple, files: true })) ?? undefined;
    });
  }

  /**
   * Works in three steps: find the full path, check that it exists, then describe it. A path that
   * doesn't exist is a proper answer with validPath false; undefined means that the check itself
   * failed.
   */
  #validatePath(payload: unknown): Promise<PathValidation | EncodedAnswer | undefined> {
    return this.#orNothing("Failed to validate path", async () => {
      const source = readRequest(SourcePathSchema, payload);
      if (source.datasource) this.logger.info("Validating the path of a datasource", { ...source });
      const fullPath = await locateSourcePath(source, this.fileSystem);
      const validPath = await this.fileSystem.checkIfFileOrFolderExists(fullPath);
      // Has to come before stat, which throws for a missing path and would turn this answer into
      // undefined.
      if (!validPath) return { validPath, fullPath, metadata: {} };
      const metadata = describePath(fullPath, await stat(fullPath));
      if (!metadata.isDirectory) return { validPath, fullPath, metadata };
      // Folders go their own way because their whole tree is described, up to the wanted number of
      // entries. The answer may come back already encoded.
      return validateFolder(fullPath, source.mostEntries);
    });
  }

  /**
   * For a path inside an archive there is no file to stat, so the archive's own figures are used.
   * The path and type are still those of the inner file.
   */
  #getFileMetadata(payload: unknown): Promise<FileMetadata | undefined> {
    return this.#orNothing("Failed to fetch file metadata", async () => {
      const path = normalize(readRequest(PathSchema, payload).path);
      // A source can lie in an archive.
      const node = describePath(path, await stat(findArchive(path)?.zipPath ?? path));
      // The type is set after the spread so that it wins over one from the node. "archive.tar.gz"
      // gives "gz".
      return { ...node, type: endingOf(path), lastModifiedDate: node.updatedAt };
    });
  }

  /**
   * Unlike the requests that answer undefined, this one hands the error's message to the window.
   * Both an unsupported kind and a failed read come back with success false, so the call itself
   * doesn't reject.
   */
  async #copyFile(payload: unknown): Promise<CopyAnswer> {
    try {
      const { path } = readRequest(PathSchema, payload);
      const content = await copyFileToClipboard(path, this.logger);
      if (content) return { success: true, type: content === "text" ? "text" : "image" };
      return { success: false, error: "Unsupported file type for clipboard operation" };
    } catch (error) {
      this.logger.error(`Failed to copy file to clipboard: ${messageOf(error)}`, { error });
      return { success: false, error: messageOf(error) };
    }
  }

  #chooseImage(): Promise<StateAnswer | undefined> {
    return this.#orNothing("Failed to choose image", async () => {
      const selectedItem = await FileDialog.showOpenDialog({
        title: "Select Folder",
        files: true,
        multiple: false,
        showHidden: false,
      });
      this.logger.info("Selected Item", { selectedItem });
      // A missing result, a cancelled dialog and an empty list all end as undefined here and count
      // as no choice.
      const path = selectedItem?.canceled ? undefined : selectedItem?.filePaths[0];
      if (path) return this.#keepProfileImage(path);
      this.logger.info("No File Selected");
      return undefined;
    });
  }

  async #keepProfileImage(path: string): Promise<StateAnswer> {
    const { name } = await this.fileSystem.getFileFolderItem(path);
    const folder = join(this.fileSystem.getCommonUserPath("config"), "profile");
    // The folder is made before the copy, since on the first picture it may not be there yet.
    if (await this.fileSystem.checkIfFileOrFolderExists(folder)) this.logger.info("Profile folder exists");
    else await this.fileSystem.createFolder(folder);
    // The time in milliseconds gives a later picture a new name and so a new address. At
    // millisecond 1700 "me.jpg" becomes "1700.jpg", and a name without a dot, such as "me",
    // becomes "1700.me".
    const fileName = `${Date.now()}.${endingOf(name)}`;
    const destination = join(folder, fileName);
    this.logger.info("Profile Image File Name", { fileName });
    this.logger.info("Destination File Path", { destination });
    const { success, normalizedOutputPath } = await this.fileSystem.copyFile(path, destination);
    const data = buildLocalFileUrl(PRODUCT_SCHEME, normalizedOutputPath);
    // The address is filled in for both outcomes, so callers have to go by the state and not by
    // whether data is present.
    return success
      ? { state: "success", message: "Profile image saved", data }
      : { state: "error", message: "Profile image not saved", data };
  }

  /**
   * A cancelled dialog is answered with an error state, but a failed copy rejects, so the window
   * isn't told of a file that was not saved.
   */
  async #saveFile(payload: unknown): Promise<StateAnswer> {
    const { path } = readRequest(PathSchema, payload);
    const { name } = await this.fileSystem.getFileFolderItem(path);
    // "a.tar.gz" gives "gz". "README" and ".profile" give an empty text, and then the dialog
    // offers only the filter for all files.
    const extension = extname(name).slice(1);
    const choice = await FileDialog.showSaveDialog({
      title: "Save File",
      nameFieldLabel: "File Name",
      defaultPath: name,
      filters: [
        ...(extension ? [{ name: extension.toUpperCase(), extensions: [extension] }] : []),
        { name: "All Files", extensions: ["*"] },
      ],
      properties: ["createDirectory", "showOverwriteConfirmation"],
    });
    if (!choice?.filePath || choice.canceled) {
      this.logger.info("No File Selected");
      return { state: "error", message: "No file selected", data: null };
    }
    // The user has agreed to lose the file that is there.
    await replaceContent(choice.filePath, (temporary) => copyFile(path, temporary));
    // Reached only after the replacement has finished, because a failure leaves the method on the
    // line above.
    return { state: "success", message: "File saved", data: choice.filePath };
  }

  /**
   * Without a result from the dialog the window gets an empty object, so it has to look for the
   * path before using it. An invalid request rejects.
   */
  async #showSaveDialog(payload: unknown) {
    return (await FileDialog.showSaveDialog(readRequest(SaveOptionsSchema, payload ?? {}))) ?? {};
  }

  async #writeFile(payload: unknown): Promise<StateAnswer> {
    // safeParse doesn't throw: a relative path or a missing content leaves data undefined and is
    // answered as an error state. Failures of the write itself reject.
    const { data: file } = WriteSchema.safeParse(payload);
    if (!file) return { state: "error", message: "Invalid write payload" };
    // Normalizing first resolves "..", so "/notes/../b.md" is handed on as "/b.md".
    await createSystemFileSystemAPI().writeFile(toSystemPath(normalize(file.path)), file.content);
    return { state: "success" };
  }

  /**
   * Takes the work as a function so that an error thrown before its first promise, as by
   * readRequest in the choice of folders, is caught too. For the window, undefined can mean a
   * failure or simply no choice; only the log tells them apart.
   */
  async #orNothing<Answer>(failure: string, work: () => Promise<Answer>): Promise<Answer | undefined> {
    try {
      // The await is needed: returning the bare promise would let its rejection pass by the catch.
      return await work();
    } catch (error) {
      this.logger.error(`${failure}: ${messageOf(error)}`, { error });
      return undefined;
    }
  }
}

/** What follows the last dot; all of it without one. */
function endingOf(path: string): string {
  // Keeps the case, so "a.JPG" gives "JPG". Given a whole path, it may find its last dot in a
  // folder's name.
  return path.split(".").at(-1)!;
}

function readEmbeddingStatus(): LocalLlamaStatusSnapshot {
  return findEmbeddingStatusStore()?.getSnapshot() ?? NO_EMBEDDING_MODEL;
}

/**
 * Asks for the binding before resolving, so a missing store is a normal case. The lookup is
 * repeated on each call, and a store that is bound later will be found.
 */
function findEmbeddingStatusStore() {
  const container = DIContainer.getInstance();
  return container.hasBinding(ServiceTokens.LocalLlamaStatusStore)
    ? container.resolve(ServiceTokens.LocalLlamaStatusStore)
    : undefined;
}
