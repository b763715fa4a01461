import { existsSync, mkdirSync } from "node:fs";
import { dirname, join, resolve } from "node:path";
import { hasErrorCode } from "../../../libs/has-error-code.ts";
import { outputFolderIsGone } from "../output-folder.ts";
import { giveUpWithoutDestination } from "./give-up-without-destination.ts";

/** Where the files of one export arrive. */
export abstract class Destination {
  readonly path: string;
  readonly #outputDir: string;

  constructor(path: string, outputDir: string) {
    this.path = resolve(path);
    this.#outputDir = outputDir;
  }

  /** To be called once all files are there. Gives the folder in which they lie now. */
  abstract finish(): Promise<string>;

  /** Deletes what this export has brought, and nothing else. */
  abstract discard(): Promise<void>;

  /** Hears of each new file and folder. */
  noteNew(_path: string): void {}

  /** Where a file of that name will lie. Folders on the way are made, but never the destination itself. */
  placeOf(name: string): string {
    if (name.split(/[\\/]/).includes("..")) throw new Error(`${name} would leave the folder`);
    const place = join(this.path, name);
    this.#makeFolder(dirname(place));
    return place;
  }

  /** Throws an `ExportError` when no other file would arrive either. */
  giveUpIfLost(error: unknown): void {
    giveUpWithoutDestination(error);
    if (hasErrorCode(error, "ENOENT") && !existsSync(this.path))
      throw outputFolderIsGone(this.#outputDir, error);
  }

  #makeFolder(path: string): void {
    if (path === this.path || existsSync(path)) return;
    this.#makeFolder(dirname(path));
    try {
      mkdirSync(path);
      this.noteNew(path);
    } catch (error) {
      // Another export can make the same one at this very moment.
      if (!hasErrorCode(error, "EEXIST")) throw error;
    }
  }
}
