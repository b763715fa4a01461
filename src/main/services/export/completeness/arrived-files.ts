import { existsSync, readdirSync } from "node:fs";
import { basename, dirname, join } from "node:path";

/** Looks into an exported folder. There can be hundreds of thousands of files, so each folder in it is listed once. */
export class ArrivedFiles {
  readonly #root: string;
  readonly #names = new Map<string, ReadonlySet<string>>();

  constructor(root: string) {
    this.#root = root;
  }

  /** Whether a file or folder lies there, from the exported folder down. */
  has(path: string): boolean {
    const place = join(this.#root, path);
    // Some drives list accents in another form than the one in which they were given.
    return this.#list(dirname(place)).has(basename(place)) || existsSync(place);
  }

  #list(folder: string): ReadonlySet<string> {
    const known = this.#names.get(folder);
    if (known) return known;
    const names = new Set(existsSync(folder) ? readdirSync(folder) : []);
    this.#names.set(folder, names);
    return names;
  }
}
