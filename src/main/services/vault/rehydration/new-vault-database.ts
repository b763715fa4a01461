import { existsSync } from "node:fs";
import { rmdir } from "node:fs/promises";
import { dirname, join } from "node:path";
import { replaceDatabase } from "../../../database/set-aside-database.ts";
import { removeUnfinished } from "./remove-unfinished.ts";

const NEW_DATABASE = "rehydrate-new.db";

/**
 * The file of a vault database that is being built beside the one that is in use, if there is any. Nobody else opens it
 * until it takes that one's place.
 */
export class NewVaultDatabase {
  readonly path: string;
  readonly #finalPath: string;

  constructor(finalPath: string) {
    this.#finalPath = finalPath;
    this.path = join(dirname(finalPath), NEW_DATABASE);
  }

  get folder(): string {
    return dirname(this.path);
  }

  /** The temporary database of a datastore's load. No two datastores share one. */
  temporaryPath(datastoreGuid: string): string {
    return join(this.folder, `rehydrate-temp-${datastoreGuid.slice(0, 8)}.db`);
  }

  /** Takes the place of the old database, whose connections must be closed. Gives the path under which that is kept. */
  takePlace(): string | undefined {
    const hasOld = existsSync(this.#finalPath);
    const keptPath = replaceDatabase(this.#finalPath, this.path);
    return hasOld ? keptPath : undefined;
  }

  /** Leaves nothing of a database that has not taken its place. */
  async discard(): Promise<void> {
    await removeUnfinished(this.folder);
    // Only if the vault had no database.
    await rmdir(this.folder).catch(() => {});
  }
}
