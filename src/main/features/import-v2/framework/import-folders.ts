import { mkdir, readdir, rename, rm, stat } from "node:fs/promises";
import { join } from "node:path";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { hasErrorCode } from "../../../libs/has-error-code.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { isStillRunning } from "./is-still-running.ts";

const log = OTelLoggerFactory.getLogger("kestrune.import-v2.import-folders");

/** What importers unpack is as private as the source. */
const USER_ONLY = 0o700;

/** Those of imports, of the copies of archived sources that they read, and of archives that are counted. The number is that of the process. */
const FOLDER_NAME = /^(?:import|reprocess|count)-.+\.(\d+)$/;

/**
 * Gives each running import a temporary folder for itself alone. It lies on the volume of the vault, so that an archive
 * on a large drive needs no room elsewhere, and unpacked files can be moved into the packages.
 */
export class ImportFolders {
  readonly #tempDir: string;
  readonly #folders = new Map<string, string>();

  constructor(tempDir: string) {
    this.#tempDir = tempDir;
  }

  async create(importId: string, vaultPath: string): Promise<string> {
    const name = `import-${importId}.${process.pid}`;
    const usual = join(this.#tempDir, name);
    const besidePackages = join(stagingFolder(vaultPath), name);
    // The drive may have been away at the start.
    await this.#removeLeftoversIn(stagingFolder(vaultPath));
    await mkdir(this.#tempDir, { recursive: true, mode: USER_ONLY });
    this.#folders.set(importId, besidePackages);
    const isInVault = await createIn(vaultPath, besidePackages);
    if (isInVault && !(await moveFolder(besidePackages, usual))) return besidePackages;
    this.#folders.set(importId, usual);
    if (!isInVault) await mkdir(usual, { mode: USER_ONLY });
    return usual;
  }

  /** Never fails: what stays is removed at the next start. */
  async remove(importId: string): Promise<void> {
    const folder = this.#folders.get(importId);
    if (folder !== undefined) await removeFolder(folder);
    this.#folders.delete(importId);
  }

  /** Removes the folders of imports whose process was killed. Never fails. */
  async removeLeftovers(vaultPaths: readonly string[]): Promise<void> {
    for (const parent of [this.#tempDir, ...vaultPaths.map(stagingFolder)])
      await this.#removeLeftoversIn(parent);
  }

  async #removeLeftoversIn(parent: string): Promise<void> {
    for (const name of await readdir(parent).catch(() => [])) {
      const folder = join(parent, name);
      const pid = FOLDER_NAME.exec(name)?.[1];
      if (pid === undefined || [...this.#folders.values()].includes(folder)) continue;
      const found = await stat(folder).catch(() => undefined);
      if (found?.isDirectory() && !isStillRunning(Number(pid), found.ctimeMs)) await removeFolder(folder);
    }
  }
}

/** Nobody takes anything in there for a datastore's data, and it goes with the vault. */
function stagingFolder(vaultPath: string): string {
  return join(vaultPath, ".import-staging");
}

/** False where nothing can be written. The import itself says why, if it has to write there. */
async function createIn(vaultPath: string, folder: string): Promise<boolean> {
  try {
    // Not with its parents: those of a drive that was pulled out are not to come back as folders.
    await mkdir(stagingFolder(vaultPath), { mode: USER_ONLY }).catch((error) => {
      if (!hasErrorCode(error, "EEXIST")) throw error;
    });
    await mkdir(folder, { mode: USER_ONLY });
    return true;
  } catch (error) {
    log.warn("No temporary folder can be created in the vault", { vaultPath, error: messageOf(error) });
    return false;
  }
}

/** False between two volumes, which a mere look at the paths does not tell. */
async function moveFolder(from: string, to: string): Promise<boolean> {
  return rename(from, to).then(
    () => true,
    () => false,
  );
}

async function removeFolder(folder: string): Promise<void> {
  await rm(folder, { recursive: true, force: true, maxRetries: 3 }).catch((error) =>
    log.warn("An import's temporary folder could not be removed", { folder, error: messageOf(error) }),
  );
}
