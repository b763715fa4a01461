/*
 * Answers a window's requests about the files of datastores: trees, stored resources, files of an
 * event, the presence of a table and the address of a file. Each request is checked against a
 * schema, then a file system API is opened for the context it runs in, and the result is shaped
 * into a plain reply. Errors on the way are logged and become replies with success false. Where a
 * folder or file may well be absent, the failed read is turned into an empty result instead.
 */
import { z } from "zod";
import type { FileSystemUIEntry, WindowUrlAnswer } from "../../../../shared/channels/filesystem.ts";
import { isRecord, type PlainRecord, parseRecord } from "../../../../shared/values.ts";
import type { NamedLogger } from "../../core/logging/named-logger.ts";
import type { ExecutionContext } from "../../database/context/execution-context.ts";
import type { FileSystemServices } from "../../filesystem/api/context-file-access.ts";
import { FileSystemAPI } from "../../filesystem/api/file-system-api.ts";
import {
  buildBlocksCsvUri,
  buildDatastoreUri,
  buildEventPath,
  buildEventResourcesUri,
} from "../../filesystem/paths/event-package-paths.ts";
import { NotFoundError } from "../../filesystem/paths/file-system-errors.ts";
import { buildVaultUri } from "../../filesystem/paths/path-parser.ts";
import { messageOf } from "../../libs/message-of.ts";
import { readRequest } from "../handlers/read-request.ts";
import { buildTreeEntries, toEntry } from "./build-tree-entries.ts";
import { getMimeType } from "./get-mime-type.ts";

const MANIFEST_NAME = "manifest.json";

/**
 * The context type is let through unchecked; whoever provides the context decides whether it knows
 * it. An empty rootPath stands for all datastores.
 */
const TreeSchema = z.object({
  vaultId: z.string(),
  rootPath: z.string().default(""),
  contextType: z.unknown().default("user"),
});
const DatastoreSchema = z.object({ vaultId: z.string(), datastoreGuid: z.string().min(1) });
/**
 * The sequence becomes part of a path, so it has to be a whole number from 0 up.
 */
const EventSchema = DatastoreSchema.extend({ eventSequence: z.int().nonnegative() });
const CsvSchema = EventSchema.extend({ csvType: z.string().default("") });
/**
 * Has no default for the context type, unlike the tree: when left out, it reaches the provider of
 * contexts as undefined.
 */
const WindowUrlSchema = z.object({
  virtualPath: z.string().min(1),
  contextType: z.unknown().optional(),
  datastoreGuid: z.string().optional(),
});

/**
 * The reply made from a thrown error: its text in message, the error itself in error.
 */
interface Failure {
  readonly success: false;
  readonly message: string;
  readonly code: string;
  readonly error: unknown;
}

/** Shows the window what lies in the folders of a vault's datastores. Every request is carried out anew for its actor. */
export class DatastoreFileBrowser {
  /**
   * A function, as the context is asked for again with each request and not kept.
   */
  readonly #getExecutionContext: (contextType: unknown) => Promise<ExecutionContext>;
  readonly #getFileSystem: () => FileSystemServices;
  readonly #logger: NamedLogger;

  constructor(
    getExecutionContext: (contextType: unknown) => Promise<ExecutionContext>,
    getFileSystem: () => FileSystemServices,
    logger: NamedLogger,
  ) {
    this.#getExecutionContext = getExecutionContext;
    this.#getFileSystem = getFileSystem;
    this.#logger = logger;
  }

  /** All files and folders below the datastores, or below one of them. */
  listDirectoryTree(payload: unknown) {
    return this.#orFailure("Error listing directory tree", payload, async () => {
      const { vaultId, rootPath, contextType } = readRequest(TreeSchema, payload);
      const { files } = await this.#openFiles(contextType);
      const folder = rootPath ? `datastores/${rootPath}` : "datastores";
      // Not awaited yet, because what a missing folder means depends on whether a root was named.
      const listing = files.listDirectoryRecursiveDetailed(buildVaultUri(vaultId, folder));
      // The folder comes with the first datastore.
      const items = await (rootPath ? listing : listing.catch(noneIfMissing));
      // Cuts "datastores" from the paths, and with a root the datastore's guid as well:
      // datastores/g/events becomes "g/events" or "events". A root deeper in the datastore also
      // cuts two, so paths start at the datastore in either case.
      const entries = await buildTreeEntries(items, rootPath ? 2 : 1);
      this.#logger.debug("Directory tree listed", {
        entryCount: entries.length,
        topLevelCount: entries.filter(({ depth }) => depth === 0).length,
        firstEntries: entries.slice(0, 3),
      });
      return toListing(entries, rootPath || "/");
    });
  }

  /** The stored files of the latest event. */
  listDatastoreResources(payload: unknown) {
    return this.#orFailure("Error listing datastore resources", payload, async () => {
      const { vaultId, datastoreGuid } = readRequest(DatastoreSchema, payload);
      const { files } = await this.#openFiles("user");
      const latest = await findLatestEvent(files, `${buildDatastoreUri(vaultId, datastoreGuid)}/events`);
      // Compared with undefined, since 0 is a valid event.
      if (latest === undefined) return toListing([], "resources/");

      const folder = buildEventResourcesUri(vaultId, datastoreGuid, latest);
      // Not every event has a resources folder; a failed listing counts as an empty one.
      const items = await files.listDirectoryDetailed(folder).catch(() => []);
      // An empty folder has no manifest worth reading.
      const resources = items.length > 0 ? await readManifest(files, folder) : {};
      // Leaves out the manifest itself. What it says of a file is spread last, so its type
      // replaces the one found by the file system, while fields it lacks change nothing.
      const entries = items
        .filter(({ name }) => name !== MANIFEST_NAME)
        .map((item) => ({ ...toEntry(item, [item.name], []), ...describeOriginal(resources[item.name]) }));
      return toListing(entries, `events/${latest}/resources/`);
    });
  }

  /**
   * Has its own catch, as its failures carry just the error's text, without the message and code
   * that the methods above reply with.
   */
  async listEventFiles(payload: unknown) {
    try {
      const { vaultId, datastoreGuid, eventSequence } = readRequest(EventSchema, payload);
      const { files } = await this.#openFiles("user");
      const folder = buildVaultUri(vaultId, buildEventPath(datastoreGuid, eventSequence));
      const items = await files.listDirectoryDetailed(folder).catch(() => []);
      // Folders are dropped, which is why isDirectory can be a constant below.
      const entries = items
        .filter(({ type }) => type === "file")
        .map(({ name, size, modifiedAt: mtime }) => {
          // The path is relative to the datastore, as in "events/1/blocks.csv".
          return { name, path: `events/${eventSequence}/${name}`, size, mtime, isDirectory: false };
        });
      this.#logger.debug("Event files listed", { names: entries.map(({ name }) => name) });
      return { success: true, data: { files: entries } };
    } catch (error) {
      this.#logger.error("Error listing event files", { error });
      return { success: false, error: messageOf(error) };
    }
  }

  /** Whether an event has its table of blocks, and how large it is. */
  async getCsvPreview(payload: unknown) {
    try {
      const { vaultId, datastoreGuid, eventSequence, csvType } = readRequest(CsvSchema, payload);
      const { files } = await this.#openFiles("user");
      const path = buildBlocksCsvUri(vaultId, datastoreGuid, eventSequence, csvType);
      // Any failure to read the status counts as absence, and the reply is then a success with
      // exists false and size 0.
      const status = await files.stat(path).catch(() => undefined);
      return {
        success: true,
        data: { exists: status !== undefined, name: nameOf(path), size: status?.size ?? 0 },
      };
    } catch (error) {
      this.#logger.error("Error getting CSV metadata", { error });
      return { success: false, error: messageOf(error) };
    }
  }

  /** The address under which a window loads a file, with what is known of the file. */
  getWindowUrl(payload: unknown): Promise<WindowUrlAnswer> {
    return this.#orFailure("Error getting the window URL of a file", payload, async () => {
      const { contextType, datastoreGuid, ...request } = readRequest(WindowUrlSchema, payload);
      const { context, files } = await this.#openFiles(contextType);
      // Resolved first, so that the checks and the reply all work with the same full address.
      const virtualPath = this.#resolve(request.virtualPath, context, datastoreGuid);
      const { validPath, fullPath: windowUrl } = await files.validateForWindow(virtualPath);
      // A refused path is an ordinary reply with the code NOT_FOUND, not an exception. Missing and
      // forbidden files are not told apart.
      if (!validPath) {
        this.#logger.warn("File not found or permission denied", { virtualPath });
        return { success: false, message: "File not found or permission denied", code: "NOT_FOUND" };
      }
      // Comes after the check, as a path that was refused has no status to report.
      const { size, modified, created, isDirectory } = await files.stat(virtualPath);
      const name = nameOf(virtualPath);
      // Has no leading dot. A name without a dot is its own extension: README gives "README".
      const extension = name.split(".").at(-1)!;
      return {
        success: true,
        data: {
          virtualPath,
          physicalPath: await files.resolveToPhysicalPath(virtualPath),
          windowUrl,
          name,
          size,
          mimeType: getMimeType(extension),
          extension,
          modifiedAt: modified,
          createdAt: created,
          isDirectory,
          parentDir: virtualPath.split("/").slice(0, -1).join("/"),
        },
      };
    });
  }

  /** A path without a scheme lies in a datastore of the active vault. */
  #resolve(path: string, { activeVault }: ExecutionContext, datastoreGuid: string | undefined): string {
    // An address with a scheme is kept as it is, and a datastoreGuid given with it has no effect.
    if (/^[a-z]+:\/\//.test(path)) return path;
    if (!datastoreGuid) throw new Error("datastoreGuid is required for relative paths");
    if (!activeVault) throw new Error("No active vault in execution context");
    // Drops one leading slash, so "photos/a.JPG" and "/photos/a.JPG" in datastore g both end in
    // datastores/g/photos/a.JPG.
    const virtualPath = `${buildDatastoreUri(activeVault.id, datastoreGuid)}/${path.replace(/^\//, "")}`;
    this.#logger.debug("Relative path resolved", { path, virtualPath });
    return virtualPath;
  }

  /**
   * Builds a new API for each request, bound to the context that was just fetched. The context is
   * returned too, as relative paths need its active vault.
   */
  async #openFiles(contextType: unknown): Promise<{ context: ExecutionContext; files: FileSystemAPI }> {
    const context = await this.#getExecutionContext(contextType);
    return { context, files: new FileSystemAPI(context, this.#getFileSystem()) };
  }

  /**
   * Runs the work and turns whatever it throws into a Failure. Callers read the request inside the
   * work, so that a malformed payload ends here as well.
   */
  async #orFailure<Answer>(
    failure: string,
    payload: unknown,
    work: () => Promise<Answer>,
  ): Promise<Answer | Failure> {
    try {
      // The await is needed: a promise returned without it would reject outside this try.
      return await work();
    } catch (error) {
      this.#logger.error(failure, { request: payload, error });
      return { success: false, message: messageOf(error) || "Unknown error", code: "UNKNOWN", error };
    }
  }
}

function toListing(items: readonly FileSystemUIEntry[], rootPath: string) {
  return { success: true, data: { items, totalCount: items.length, rootPath } };
}

/**
 * Forgives a missing folder and nothing else; other errors go on to become a failure reply.
 */
function noneIfMissing(error: unknown): [] {
  if (error instanceof NotFoundError) return [];
  throw error;
}

function nameOf(path: string): string {
  // Without a slash, lastIndexOf gives -1 and the whole path is the name.
  return path.slice(path.lastIndexOf("/") + 1);
}

/**
 * Finds the highest event number among the folders. Names are compared as numbers, so 10 comes
 * after 9; files and names such as "10a" do not count.
 */
async function findLatestEvent(files: FileSystemAPI, eventsFolder: string): Promise<number | undefined> {
  const items = await files.listDirectoryDetailed(eventsFolder).catch(() => []);
  const sequences = items
    .filter(({ type, name }) => type === "directory" && /^\d+$/.test(name))
    .map(({ name }) => Number(name));
  // Math.max of nothing would be -Infinity, so an empty list is handled apart.
  return sequences.length > 0 ? Math.max(...sequences) : undefined;
}

/** What was noted of the stored files by their names; nothing when the manifest is missing or damaged. */
async function readManifest(files: FileSystemAPI, folder: string): Promise<PlainRecord> {
  const manifest = parseRecord(await files.readFile(`${folder}/${MANIFEST_NAME}`).catch(() => null));
  // The manifest may be valid JSON and still have no usable resources, which then counts as having
  // no notes.
  return isRecord(manifest?.resources) ? manifest.resources : {};
}

/**
 * Takes over each field just when it is a string, and the type just when it is not empty. A field
 * that fails is left out altogether, not set to undefined, so it cannot overwrite what the entry
 * already has.
 */
function describeOriginal(resource: unknown): Pick<Partial<FileSystemUIEntry>, "originalName" | "mimeType"> {
  const { originalName, mimeType } = isRecord(resource) ? resource : {};
  return {
    ...(typeof originalName === "string" && { originalName }),
    ...(typeof mimeType === "string" && mimeType && { mimeType }),
  };
}
