import { randomBytes } from "node:crypto";
import { chmod, mkdir, rm } from "node:fs/promises";
import { join } from "node:path";
import { TempDatabase } from "./temp-database.ts";

/** The databases hold all that is imported, and stay until everything has been derived from them. */
const USER_ONLY = 0o700;

export interface TempDbManagerOptions {
  readonly tempDir: string;
  readonly debug?: boolean;
}

/** Keeps the temporary databases of the running imports by the ids of these. */
export class TempDbManager {
  readonly #tempDir: string;
  readonly #debug: boolean;
  readonly #databases = new Map<string, TempDatabase>();

  constructor({ tempDir, debug = false }: TempDbManagerOptions) {
    this.#tempDir = tempDir;
    this.#debug = debug;
  }

  async create(importId: string): Promise<TempDatabase> {
    if (this.#databases.has(importId)) {
      throw new Error(`Temp database already exists for import: ${importId}`);
    }
    const dbPath = join(this.#tempDir, `import-${importId}-${randomBytes(4).toString("hex")}.sqlite`);
    const database = new TempDatabase({ importId, dbPath, debug: this.#debug });
    this.#databases.set(importId, database);
    try {
      await mkdir(this.#tempDir, { recursive: true, mode: USER_ONLY });
      // Earlier versions have made a folder that everybody could read. One beside the packages of a vault may lie on a
      // drive that knows no rights, and refuses to change them.
      await chmod(this.#tempDir, USER_ONLY).catch(() => {});
      await database.initialize();
    } catch (error) {
      this.#databases.delete(importId);
      throw error;
    }
    return database;
  }

  get(importId: string): TempDatabase | undefined {
    return this.#databases.get(importId);
  }

  /** A database that can't be closed stays known. */
  async close(importId: string, deleteFile = true): Promise<void> {
    const database = this.#databases.get(importId);
    if (!database) return;
    await database.close();
    this.#databases.delete(importId);
    if (deleteFile) await deleteDatabaseFile(database.dbPath);
  }

  async closeAll(deleteFiles = true): Promise<void> {
    const closings = [...this.#databases.keys()].map((importId) => this.close(importId, deleteFiles));
    await Promise.allSettled(closings);
    await Promise.all(closings);
  }
}

async function deleteDatabaseFile(path: string): Promise<void> {
  try {
    await rm(path);
  } catch (error) {
    console.warn(`Failed to delete temp database: ${path}`, error);
  }
}
