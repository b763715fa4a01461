import { mkdir, rename, rm } from "node:fs/promises";
import { join } from "node:path";
import { hasErrorCode } from "../../../libs/has-error-code.ts";
import { pathExists } from "../../../libs/path-exists.ts";
import { outputFolderIsGone } from "../output-folder.ts";
import { Destination } from "./destination.ts";
import { safeFileName } from "./safe-file-name.ts";

const NAMELESS = "export";
const INCOMPLETE = " (incomplete)";

export function packageFolderName(datastoreName: string): string {
  return safeFileName(datastoreName, INCOMPLETE).slice(0, -INCOMPLETE.length) || NAMELESS;
}

/** The path itself or, when it is taken, the first free one with a number: "Notes-2". */
export async function firstFreePath(
  path: string,
  exists: (path: string) => boolean | Promise<boolean>,
): Promise<string> {
  let candidate = path;
  for (let number = 2; await exists(candidate); number++) candidate = `${path}-${number}`;
  return candidate;
}

/** Gives the first free path, which the folder has now. */
export function renameToFreePath(folder: string, wanted: string): Promise<string> {
  return firstFreePath(wanted, async (path) => {
    if (await pathExists(path)) return true;
    try {
      await rename(folder, path);
      return false;
    } catch (error) {
      // Another export may have taken the name at this very moment.
      if (await pathExists(path)) return true;
      throw error;
    }
  });
}

/**
 * A new folder for a datastore's files. Until all have arrived its name says so, whatever happens meanwhile. Exports that
 * run at the same time never get the same one.
 */
export class PackageFolder extends Destination {
  readonly #finalPath: string;

  private constructor(path: string, outputDir: string, finalPath: string) {
    super(path, outputDir);
    this.#finalPath = finalPath;
  }

  static async create(outputDir: string, datastoreName: string): Promise<PackageFolder> {
    const finalPath = join(outputDir, packageFolderName(datastoreName));
    const free = await firstFreePath(
      finalPath,
      async (path) => !(await createNew(path + INCOMPLETE, outputDir)),
    );
    return new PackageFolder(free + INCOMPLETE, outputDir, finalPath);
  }

  override finish(): Promise<string> {
    return renameToFreePath(this.path, this.#finalPath);
  }

  override async discard(): Promise<void> {
    await rm(this.path, { recursive: true, force: true });
  }
}

/** False when there is something already. The folder around it has to be there: its drive may be away. */
async function createNew(path: string, outputDir: string): Promise<boolean> {
  try {
    await mkdir(path);
    return true;
  } catch (error) {
    if (hasErrorCode(error, "EEXIST")) return false;
    throw hasErrorCode(error, "ENOENT") ? outputFolderIsGone(outputDir, error) : error;
  }
}
