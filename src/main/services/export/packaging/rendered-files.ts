import { randomUUID } from "node:crypto";
import { constants, existsSync, readdirSync, renameSync, rmSync, statSync, unlinkSync } from "node:fs";
import { dirname, join, normalize } from "node:path";
import type { WorkerFsApi } from "../../../filesystem/worker/worker-fs-api.ts";
import { copyFileSync } from "../../../libs/copy-file.ts";
import { hasErrorCode } from "../../../libs/has-error-code.ts";
import type { Destination } from "./destination.ts";

/** Something else has come to lie where a file should. */
export class PlaceTakenError extends Error {
  override readonly name = "PlaceTakenError";
}

/**
 * Brings files from the folder in which they were rendered to where the user wants them. There can be hundreds of
 * thousands, so the right to the folders is tested once, and no file is waited for: an export has a thread of its own.
 */
export class RenderedFiles {
  readonly #source: string;
  readonly #destination: Destination;

  constructor(fsApi: WorkerFsApi, source: string, destination: Destination) {
    fsApi.validateReadable(source);
    fsApi.validateWritable(source);
    fsApi.validateWritable(destination.path);
    this.#source = fsApi.toPhysicalPath(source);
    this.#destination = destination;
  }

  /**
   * Takes the place of a new, empty folder at once when exactly these files were rendered. Some systems refuse that, and
   * then the files have to be moved one by one.
   */
  moveFolder(names: readonly string[]): boolean {
    const expected = new Set(names.map(normalize));
    for (const name of names) addFoldersOf(name, expected);
    const rendered = readdirSync(this.#source, { recursive: true, encoding: "utf8" });
    if (rendered.length !== expected.size || !rendered.every((name) => expected.has(name))) return false;
    try {
      renameSync(this.#source, this.#destination.path);
      return true;
    } catch {
      return false;
    }
  }

  /** Into a folder that only this export writes to. Gives the file's size in bytes. */
  move(name: string): number {
    return this.#bring(name, (from, to) => {
      try {
        renameSync(from, to);
      } catch (error) {
        if (!hasErrorCode(error, "EXDEV")) throw error;
        copyFileSync(from, to, constants.COPYFILE_EXCL);
        unlinkSync(from);
      }
    });
  }

  /** Never replaces what is there already, and leaves no part of a file under its name. Gives the file's size in bytes. */
  copy(name: string): number {
    return this.#bring(name, (from, to) => {
      const partial = join(dirname(to), `${randomUUID()} (incomplete)`);
      try {
        copyFileSync(from, partial);
        if (existsSync(to)) throw new PlaceTakenError(`${to} is there already`);
        renameSync(partial, to);
      } catch (error) {
        rmSync(partial, { force: true });
        throw error;
      }
    });
  }

  #bring(name: string, bring: (from: string, to: string) => void): number {
    try {
      const place = this.#destination.placeOf(name);
      bring(join(this.#source, name), place);
      this.#destination.noteNew(place);
      return statSync(place).size;
    } catch (error) {
      this.#destination.giveUpIfLost(error);
      throw error;
    }
  }
}

export function addFoldersOf(name: string, folders: Set<string>): void {
  for (let folder = dirname(normalize(name)); folder !== "."; folder = dirname(folder)) folders.add(folder);
}
