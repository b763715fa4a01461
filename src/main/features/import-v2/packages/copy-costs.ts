import { constants, copyFileSync, linkSync, rmSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { PipelineContext } from "../framework/pipeline-context.ts";

const PROBE = ".kestrune-copy-probe";
const SECOND_PROBE = ".kestrune-second-copy-probe";

/**
 * Tells how much room copies take below a folder. Clones and second names for the same bytes take none, but no file
 * system says whether it has them: that has to be tried.
 */
export class CopyCosts {
  readonly #probe: string;
  readonly #secondProbe: string;
  readonly #fsApi: Pick<PipelineContext["fsApi"], "validateReadable" | "toPhysicalPath">;
  readonly #clonableDrives = new Map<number, boolean>();
  #isStoredFree: boolean | undefined;

  constructor(folder: string, { fsApi }: Pick<PipelineContext, "fsApi">) {
    this.#probe = join(folder, PROBE);
    this.#secondProbe = join(folder, SECOND_PROBE);
    this.#fsApi = fsApi;
  }

  /** What can't be read isn't copied either. */
  ofFile(path: string): number {
    try {
      this.#fsApi.validateReadable(path);
      const physicalPath = this.#fsApi.toPhysicalPath(path);
      const { dev, size } = statSync(physicalPath);
      // What a drive refuses for one file, it refuses for all.
      const isFree = this.#clonableDrives.get(dev) ?? this.#succeeds(() => clone(physicalPath, this.#probe));
      this.#clonableDrives.set(dev, isFree);
      return isFree ? 0 : size;
    } catch {
      return 0;
    }
  }

  /** For files that lie on the folder's own drive. */
  ofStored(bytes: number): number {
    this.#isStoredFree ??= this.#succeeds(() => {
      writeFileSync(this.#probe, "probe");
      try {
        linkSync(this.#probe, this.#secondProbe);
      } catch {
        clone(this.#probe, this.#secondProbe);
      }
    });
    return this.#isStoredFree ? 0 : bytes;
  }

  #succeeds(attempt: () => void): boolean {
    try {
      attempt();
      return true;
    } catch {
      return false;
    } finally {
      for (const path of [this.#probe, this.#secondProbe]) rmSync(path, { force: true });
    }
  }
}

const clone = (source: string, target: string) =>
  copyFileSync(source, target, constants.COPYFILE_FICLONE_FORCE);
