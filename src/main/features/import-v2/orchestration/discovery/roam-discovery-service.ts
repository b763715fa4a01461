/*
 * Treats each folder in Roam's backup directory as a graph and finds the newest backup file in it.
 * `discoverGraphs` reads the directory and asks `getLatestBackupFile` about all folders at once;
 * the look-ups by name run that whole search again and filter it, as nothing is kept between
 * calls. Both searches log a failure and answer with an empty list or null.
 * `discoverRoamGraphsForWindow` turns the result into plain values, with dates as text.
 */
import type { RoamGraphDiscoveryResponse } from "../../../../../../shared/imports/found-sources.ts";
import type { NamedLogger } from "../../../../core/logging/named-logger.ts";
import type { FileFolderItem } from "../../../../libs/file-folder-item.ts";
import { messageOf } from "../../../../libs/message-of.ts";
import { extractGraphName } from "../../plugins/roam-research/extract-graph-name.ts";
import type { SourceFiles } from "./source-files.ts";

export interface RoamBackupFile {
  readonly path: string;
  readonly name: string;
  readonly format: "edn" | "msgpack";
  readonly modifiedTime: Date;
  /** Bytes. */
  readonly size: number;
}

export interface DiscoveredRoamGraph {
  readonly name: string;
  readonly path: string;
  readonly latestBackupFile: RoamBackupFile | null;
}

/**
 * Endings are compared with these in lower case. A folder that holds nothing but `.csv` files is
 * still a graph, but one without a backup.
 */
const BACKUP_FORMATS = ["edn", "msgpack"] as const;

/** Finds the graphs of which Roam Research keeps backups on this machine. What can't be read counts as not there. */
export class RoamDiscoveryService {
  readonly #files: SourceFiles;
  readonly #logger: NamedLogger;

  constructor(files: SourceFiles, logger: NamedLogger) {
    this.#files = files;
    this.#logger = logger;
  }

  getRoamBackupDirectory(): Promise<string> {
    return this.#files.getApplicationDataLocation("roam");
  }

  async discoverGraphs(): Promise<DiscoveredRoamGraph[]> {
    try {
      const root = await this.getRoamBackupDirectory();
      // A directory that isn't there gives an empty list without an error in the log.
      if (!(await this.#files.checkIfFileOrFolderExists(root))) return [];
      // Files that lie directly in the backup directory belong to no graph and are passed over.
      const folders = (await this.#files.getContentsOfFolder(root)).filter(({ isDirectory }) => isDirectory);
      // One rejection would lose the whole list. `getLatestBackupFile` catches its own failures,
      // so an unreadable folder costs just its own backup.
      const graphs = await Promise.all(
        folders.map(async ({ name, path }) => ({
          name,
          path,
          latestBackupFile: await this.getLatestBackupFile(path),
        })),
      );
      return graphs.sort((one, other) => one.name.localeCompare(other.name));
    } catch (error) {
      this.#logger.error("Failed to discover Roam graphs", { error: messageOf(error) });
      return [];
    }
  }

  async getLatestBackupFile(graphPath: string): Promise<RoamBackupFile | null> {
    try {
      if (!(await this.#files.checkIfFileOrFolderExists(graphPath))) return null;
      const backups = (await this.#files.getContentsOfFolder(graphPath)).flatMap(toBackupFile);
      // Newest first; with no backup at all the first element is undefined and becomes null.
      return (
        backups.sort((one, other) => other.modifiedTime.getTime() - one.modifiedTime.getTime())[0] ?? null
      );
    } catch (error) {
      this.#logger.error("Failed to find the latest Roam backup", { graphPath, error: messageOf(error) });
      return null;
    }
  }

  async getGraphByName(name: string): Promise<DiscoveredRoamGraph | null> {
    return (await this.discoverGraphs()).find((graph) => graph.name === name) ?? null;
  }

  /**
   * Names that aren't found are left out, and the order is that of `discoverGraphs`, not that of
   * `names`.
   */
  async refreshGraphBackups(names: readonly string[]): Promise<DiscoveredRoamGraph[]> {
    return (await this.discoverGraphs()).filter(({ name }) => names.includes(name));
  }

  extractGraphNameFromPath(filePath: string): string {
    return extractGraphName(filePath);
  }
}

function toBackupFile({
  isFile,
  path,
  name,
  modifiedTime,
  fileSize: size,
}: FileFolderItem): RoamBackupFile[] {
  const ending = name.slice(name.lastIndexOf(".") + 1).toLowerCase();
  const format = BACKUP_FORMATS.find((known) => known === ending);
  // One element or none, so that `flatMap` filters and converts in a single pass.
  return isFile && format ? [{ path, name, format, modifiedTime, size }] : [];
}

/**
 * Asks for the directory itself, outside the `try` of `discoverGraphs`, and so needs its own
 * `catch` for when that location can't be told.
 */
export async function discoverRoamGraphsForWindow(
  service: Pick<RoamDiscoveryService, "getRoamBackupDirectory" | "discoverGraphs">,
): Promise<RoamGraphDiscoveryResponse> {
  try {
    const backupDirectory = await service.getRoamBackupDirectory();
    const graphs = await service.discoverGraphs();
    return { backupDirectory, graphs: graphs.map(describeForWindow) };
  } catch {
    return { graphs: [], backupDirectory: "" };
  }
}

function describeForWindow({ name, path, latestBackupFile }: DiscoveredRoamGraph) {
  if (!latestBackupFile) return { name, path, hasBackup: false };
  const { modifiedTime, size: latestBackupSize, format: latestBackupFormat } = latestBackupFile;
  // `toISOString` throws on an invalid date; the `catch` of the caller then answers with no graphs
  // at all.
  const latestBackupDate = modifiedTime.toISOString();
  return { name, path, hasBackup: true, latestBackupDate, latestBackupSize, latestBackupFormat };
}
