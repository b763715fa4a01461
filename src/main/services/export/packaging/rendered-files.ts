import { constants, copyFileSync, mkdirSync, readdirSync, renameSync, statSync, unlinkSync } from "node:fs";
import { dirname, join } from "node:path";
import type { WorkerFsApi } from "../../../filesystem/worker/worker-fs-api.ts";
import { hasErrorCode } from "../../../libs/has-error-code.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { ExportError } from "../pipeline/export-error.ts";

/** With these the next file would fail like the one before: the disk is full, or it is gone. */
const LOST_DESTINATION = ["ENOSPC", "EDQUOT", "EROFS", "EIO", "ENODEV", "ENXIO"];

/**
 * Brings files from the folder in which they were rendered to where the user wants them. There can be hundreds of
 * thousands, so the right to the folders is tested once, and no file is waited for: an export has a thread of its own.
 */
export class RenderedFiles {
  readonly #source: string;
  readonly #destination: string;

  constructor(fsApi: WorkerFsApi, source: string, destination: string) {
    fsApi.validateReadable(source);
    fsApi.validateWritable(source);
    fsApi.validateWritable(destination);
    this.#source = fsApi.toPhysicalPath(source);
    this.#destination = fsApi.toPhysicalPath(destination);
  }

  /**
   * Takes the place of a new, empty folder at once when exactly these files were rendered. Some systems refuse that, and
   * then the files have to be moved one by one.
   */
  moveFolder(names: readonly string[]): boolean {
    const rendered = new Set(readdirSync(this.#source));
    if (rendered.size !== names.length || !names.every((name) => rendered.has(name))) return false;
    try {
      renameSync(this.#source, this.#destination);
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

  /** Never replaces what is there already. Gives the file's size in bytes. */
  copy(name: string): number {
    return this.#bring(name, (from, to) => copyFileSync(from, to, constants.COPYFILE_EXCL));
  }

  #bring(name: string, bring: (from: string, to: string) => void): number {
    if (name.split(/[\\/]/).includes("..")) throw new Error(`${name} would leave the folder`);
    const destination = join(this.#destination, name);
    try {
      if (name.includes("/")) mkdirSync(dirname(destination), { recursive: true });
      bring(join(this.#source, name), destination);
      return statSync(destination).size;
    } catch (error) {
      giveUpWithoutDestination(error);
      throw error;
    }
  }
}

/** Throws an `ExportError` when no other file would arrive either. */
export function giveUpWithoutDestination(error: unknown): void {
  if (hasErrorCode(error, ...LOST_DESTINATION)) {
    throw new ExportError(messageOf(error), "PACKAGING_FAILED", { fatal: true }, error);
  }
}
