import { readFile, rm, stat, writeFile } from "node:fs/promises";
import { dirname, isAbsolute, join } from "node:path";
import { isStillRunning } from "../../features/import-v2/framework/is-still-running.ts";
import { createBackupFolder } from "../../filesystem/transactions/backup-folder.ts";
import { pathExists } from "../../libs/path-exists.ts";

/** Folders with such a file are cleared away, so nobody else may have one. */
export const WORKING_DATABASE_FILENAME = "kestrune-export.db";

const MARK_FILENAME = "in-use";
const MARK_INTERVAL_MS = 20_000;
/** Longer than a busy machine may be late with renewing a mark. */
const MARK_LIFETIME_MS = 120_000;
const SAFE_ID = /^[\w-]+$/;

/** The temporary folder of one export. It holds private texts, so nobody else may look into it. */
export class ExportFolder {
  readonly path: string;
  readonly #renewal: NodeJS.Timeout;

  private constructor(path: string) {
    this.path = path;
    this.#renewal = setInterval(() => void this.#mark(), MARK_INTERVAL_MS).unref();
  }

  static async create(root: string, exportId: string): Promise<ExportFolder> {
    if (!isAbsolute(root) || !SAFE_ID.test(exportId)) throw new Error(`No folder can be named ${exportId}`);
    const path = await createBackupFolder(root, exportId);
    if (await pathExists(join(path, WORKING_DATABASE_FILENAME))) {
      throw new Error(`The export ${exportId} has run already`);
    }
    const folder = new ExportFolder(path);
    await folder.#mark();
    return folder;
  }

  get root(): string {
    return dirname(this.path);
  }

  get workingDatabasePath(): string {
    return join(this.path, WORKING_DATABASE_FILENAME);
  }

  /** Lets others clear the folder away. */
  async release(): Promise<void> {
    clearInterval(this.#renewal);
    await rm(join(this.path, MARK_FILENAME), { force: true }).catch(() => {});
  }

  async remove(): Promise<void> {
    await rm(this.path, { recursive: true, force: true });
  }

  async #mark(): Promise<void> {
    await writeFile(join(this.path, MARK_FILENAME), String(process.pid)).catch(() => {});
  }
}

/** Whether an export works in the folder, here or in another process. */
export async function isInUse(folder: string, now: number): Promise<boolean> {
  const mark = join(folder, MARK_FILENAME);
  try {
    // An application that was killed leaves a fresh mark.
    const { mtimeMs } = await stat(mark);
    return now - mtimeMs < MARK_LIFETIME_MS && isStillRunning(Number(await readFile(mark, "utf8")), mtimeMs);
  } catch {
    return false;
  }
}
