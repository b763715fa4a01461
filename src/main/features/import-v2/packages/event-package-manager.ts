import { constants } from "node:fs";
import { link, mkdir, readdir, readFile, rename, rm, rmdir, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import type { ImportStatistics } from "../../../../../shared/imports/import-statistics.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { makeFolderWithin } from "../../../filesystem/guards/make-folder-within.ts";
import { copyFile } from "../../../libs/copy-file.ts";
import { hasErrorCode } from "../../../libs/has-error-code.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { pathExists } from "../../../libs/path-exists.ts";
import { eventPackageDir } from "./event-folders.ts";
import { BLOCKS_CSV_FILENAME, BLOCKS_DIFF_CSV_FILENAME, EventPackage } from "./event-package.ts";
import {
  type EventCommitOptions,
  type EventPackageMetadata,
  METADATA_SCHEMA_VERSION,
} from "./event-package-metadata.ts";
import { flushFiles } from "./flush-files.ts";
import { removeMergedFiles } from "./restore-interrupted-merges.ts";

const log = OTelLoggerFactory.getLogger("kestrune.import-v2.event-package");

export interface NewEventPackage {
  readonly datastoreGuid: string;
  readonly datasourceName: string;
  readonly importType: string;
  /**
   * The highest number that the vault's own records give to an event of the datastore. A lost package's number is
   * not given again.
   */
  readonly lastRecordedSequence?: number | null;
}

/**
 * Numbers, stages, commits and discards the event packages of a vault's datastores. It takes no lock: a datastore has
 * one writer at a time.
 */
export class EventPackageManager {
  readonly vaultPath: string;
  readonly stagingRoot: string;

  constructor(vaultPath: string) {
    this.vaultPath = vaultPath;
    this.stagingRoot = join(vaultPath, ".import-staging");
  }

  async createEventPackage(importId: string, newPackage: NewEventPackage): Promise<EventPackage> {
    const { datastoreGuid, datasourceName, importType, lastRecordedSequence } = newPackage;
    const sequence = Math.max(await this.getNextSequence(datastoreGuid), (lastRecordedSequence ?? 0) + 1);
    const folder = this.getStagingEventDir(datastoreGuid, sequence);
    const event = new EventPackage(folder, {
      schemaVersion: METADATA_SCHEMA_VERSION,
      importId,
      sequence,
      datastoreGuid,
      datasourceName,
      startedAt: new Date().toISOString(),
      importType,
      status: "pending",
      ...(sequence > 1 && { previousSequence: sequence - 1 }),
    });
    await makeFolderWithin(this.vaultPath, event.resourcesDir);
    await makeFolderWithin(this.vaultPath, event.dataDir);
    await this.writeMetadata(folder, event.metadata);
    return event;
  }

  /** Moves a staged package to where everybody finds it. Attachments may lie there already. */
  async commitEventPackage(
    event: EventPackage,
    options: EventCommitOptions | ImportStatistics,
  ): Promise<void> {
    const { datastoreGuid, sequence } = event.metadata;
    await this.writeMetadata(event.basePath, complete(event.metadata, options));
    const names = await this.flushEventPackage(event);
    const committed = this.getCommittedEventDir(datastoreGuid, sequence);
    await makeFolderWithin(this.vaultPath, dirname(committed));
    if (await pathExists(committed)) {
      await this.#mergeInto(committed, event.basePath);
      await flushFiles(names.map((name) => join(committed, name)));
    } else {
      await rename(event.basePath, committed);
    }
    await flushFiles([committed, dirname(committed), dirname(dirname(committed))]);
    await this.#removeEmptyStaging(datastoreGuid);
  }

  /** After this, a staged package outlives a loss of power. Tells what it consists of. */
  async flushEventPackage({ basePath }: EventPackage): Promise<string[]> {
    const names = await readdir(basePath, { recursive: true });
    const folders = [basePath, dirname(basePath), this.stagingRoot, this.vaultPath];
    await flushFiles([...names.map((name) => join(basePath, name)), ...folders]);
    return names;
  }

  /** Discards a staged package. */
  async rollbackEventPackage(event: EventPackage, reason: string): Promise<void> {
    // Only seen when the folder can't be removed.
    await this.writeMetadata(event.basePath, { ...event.metadata, status: "failed", error: reason }).catch(
      () => {},
    );
    await rm(event.basePath, { recursive: true, force: true });
    await this.#removeEmptyStaging(event.metadata.datastoreGuid);
  }

  /** Staged packages keep their numbers, and so does a folder that a crash left in the middle of a merge. */
  async getNextSequence(datastoreGuid: string): Promise<number> {
    const folders = [
      join(this.stagingRoot, datastoreGuid),
      join(this.vaultPath, "datastores", datastoreGuid, "events"),
    ];
    const names = await Promise.all(folders.map((folder) => readdir(folder).catch(() => [])));
    const taken = names.flat().map((name) => Number(/^\d+/.exec(name)?.[0] ?? 0));
    return taken.reduce((highest, sequence) => Math.max(highest, sequence), 0) + 1;
  }

  getStagingEventDir(datastoreGuid: string, sequence: number): string {
    return join(this.stagingRoot, datastoreGuid, String(sequence));
  }

  getCommittedEventDir(datastoreGuid: string, sequence: number): string {
    return eventPackageDir(join(this.vaultPath, "datastores", datastoreGuid), sequence);
  }

  async writeMetadata(folder: string, metadata: EventPackageMetadata): Promise<void> {
    await writeFile(join(folder, "metadata.json"), JSON.stringify(metadata, null, 2));
  }

  async readMetadata(folder: string): Promise<EventPackageMetadata> {
    return JSON.parse(await readFile(join(folder, "metadata.json"), "utf8"));
  }

  /** What the target holds already stays as it is. */
  async mergeDirRecursive(source: string, target: string): Promise<void> {
    await mkdir(target, { recursive: true });
    for (const entry of await readdir(source, { withFileTypes: true })) {
      const from = join(source, entry.name);
      const to = join(target, entry.name);
      if (entry.isDirectory()) await this.mergeDirRecursive(from, to);
      else if (entry.isFile()) await addFile(from, to);
    }
  }

  async #mergeInto(committed: string, staged: string): Promise<void> {
    const merging = `${committed}.merge-tmp`;
    await rm(merging, { recursive: true, force: true });
    await rename(committed, merging);
    try {
      await this.mergeDirRecursive(staged, merging);
      await rename(merging, committed);
    } catch (error) {
      // With its metadata, the folder would pass for a committed package.
      try {
        await removeMergedFiles(merging);
        await rename(merging, committed);
      } catch (left) {
        // The next opening of the datastore puts it back.
        log.warn("Event folder could not be put back after a failed merge", {
          merging,
          error: messageOf(left),
        });
      }
      throw error;
    }
    // The package is in its place: what remains of the staged one is litter, no failure.
    await rm(staged, { recursive: true, force: true }).catch((error) =>
      log.warn("Staged event package could not be removed", { staged, error: messageOf(error) }),
    );
  }

  async #removeEmptyStaging(datastoreGuid: string): Promise<void> {
    await rmdir(join(this.stagingRoot, datastoreGuid)).catch(() => {});
  }
}

function complete(
  metadata: EventPackageMetadata,
  given: EventCommitOptions | ImportStatistics,
): EventPackageMetadata {
  const options: EventCommitOptions = "statistics" in given ? given : { statistics: given };
  const { statistics, diffStats, resourceFilenames = [], dataFolders } = options;
  const now = new Date();
  return {
    ...metadata,
    status: "complete",
    completedAt: now.toISOString(),
    durationMs: now.getTime() - Date.parse(metadata.startedAt),
    ...(diffStats && { stats: { ...diffStats, resourcesProcessed: resourceFilenames.length } }),
    files: {
      blocks: BLOCKS_CSV_FILENAME,
      diff: BLOCKS_DIFF_CSV_FILENAME,
      resources: resourceFilenames,
      ...(dataFolders && { data: dataFolders }),
    },
    statistics,
  };
}

/** A second name for the same bytes takes no time, however large the archived source is. */
async function addFile(source: string, target: string): Promise<void> {
  try {
    await link(source, target).catch((error) => {
      if (hasErrorCode(error, "EEXIST")) throw error;
      return copyFile(source, target, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE);
    });
  } catch (error) {
    if (!hasErrorCode(error, "EEXIST")) throw error;
  }
}
