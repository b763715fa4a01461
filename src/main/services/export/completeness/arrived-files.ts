import { existsSync, readdirSync } from "node:fs";
import { join } from "node:path";
import { hasErrorCode } from "../../../libs/has-error-code.ts";

/** Looks into an exported folder. There can be hundreds of thousands of files, so each folder in it is listed once. */
export class ArrivedFiles {
  readonly #root: string;
  /** By the way from the exported folder down. */
  readonly #names = new Map<string, ReadonlySet<string>>();

  constructor(root: string) {
    this.#root = root;
  }

  /** Whether a file or folder lies there, from the exported folder down. */
  has(path: string): boolean {
    const end = path.lastIndexOf("/");
    const names = this.#list(path.slice(0, Math.max(end, 0)));
    // Some drives list accents in another form than the one in which they were given.
    return names.has(path.slice(end + 1)) || existsSync(join(this.#root, path));
  }

  #list(way: string): ReadonlySet<string> {
    const known = this.#names.get(way);
    if (known) return known;
    const names = new Set(listFolder(join(this.#root, way)));
    this.#names.set(way, names);
    return names;
  }
}

/** Nothing when it is gone. */
function listFolder(path: string): readonly string[] {
  try {
    return readdirSync(path);
  } catch (error) {
    if (hasErrorCode(error, "ENOENT", "ENOTDIR")) return [];
    throw error;
  }
}
