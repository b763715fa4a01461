/*
 * Copies exports into one folder and keeps a record of each copy under its source path. A copy
 * first tries the plain place and fails over to a second, marked one when the first is taken. The
 * record is made only after the copy is complete, so a failed copy leaves none and can be tried
 * again. The async and the sync way share the records, so a path that one has archived is known to
 * the other.
 */
import { createHash } from "node:crypto";
import { constants, mkdirSync, statSync } from "node:fs";
import { basename, join } from "node:path";
import { copyFile, copyFileSync } from "../../../../../libs/copy-file.ts";
import { placesFor, throwUnlessTaken } from "./without-overwriting.ts";

export interface ArchivedEnexFile {
  readonly sourcePath: string;
  readonly archivePath: string;
  readonly filename: string;
  readonly sizeBytes: number;
}

interface EnexArchiverOptions {
  readonly baseDir: string;
  readonly archiveSubdir?: string | undefined;
}

const OWNER_ONLY = 0o700;
/**
 * Eight hex digits are 32 bits of the hash.
 */
const MARK_LENGTH = 8;

/** Keeps copies of the exports that were read. */
export class EnexArchiver {
  readonly #archiveSubdir: string;
  readonly #archiveDir: string;
  readonly #files = new Map<string, ArchivedEnexFile>();
  #hasDir = false;

  constructor({ baseDir, archiveSubdir = "_enex" }: EnexArchiverOptions) {
    this.#archiveSubdir = archiveSubdir;
    this.#archiveDir = join(baseDir, archiveSubdir);
  }

  get count(): number {
    return this.#files.size;
  }

  ensureDir(): void {
    if (this.#hasDir) return;
    // With `recursive` a folder that is already there is no error, but it also keeps the mode it
    // has.
    mkdirSync(this.#archiveDir, { recursive: true, mode: OWNER_ONLY });
    this.#hasDir = true;
  }

  async archiveFile(sourcePath: string): Promise<ArchivedEnexFile> {
    const known = this.#files.get(sourcePath);
    // A known path isn't copied again, even if the file has changed since.
    if (known) return known;
    this.ensureDir();
    const [path, otherPath] = this.#placesFor(sourcePath);
    try {
      // COPYFILE_EXCL makes the copy fail where a file exists, instead of replacing it.
      await copyFile(sourcePath, path, constants.COPYFILE_EXCL);
      return this.#remember(sourcePath, path);
    } catch (error) {
      throwUnlessTaken(error);
    }
    // Reached only if the first place was taken. This copy may overwrite: the place depends on the
    // source path, so a repeated import of that path replaces its own earlier copy.
    await copyFile(sourcePath, otherPath);
    return this.#remember(sourcePath, otherPath);
  }

  archiveFileSync(sourcePath: string): ArchivedEnexFile {
    const known = this.#files.get(sourcePath);
    if (known) return known;
    this.ensureDir();
    const [path, otherPath] = this.#placesFor(sourcePath);
    try {
      copyFileSync(sourcePath, path, constants.COPYFILE_EXCL);
      return this.#remember(sourcePath, path);
    } catch (error) {
      throwUnlessTaken(error);
    }
    copyFileSync(sourcePath, otherPath);
    return this.#remember(sourcePath, otherPath);
  }

  getArchivedFile(sourcePath: string): ArchivedEnexFile | undefined {
    return this.#files.get(sourcePath);
  }

  getAllArchivedFiles(): Map<string, ArchivedEnexFile> {
    // A new map, so that callers can't add or remove records here.
    return new Map(this.#files);
  }

  getArchiveDir(): string {
    return this.#archiveDir;
  }

  getArchiveSubdir(): string {
    return this.#archiveSubdir;
  }

  /** The copies stay. */
  reset(): void {
    this.#files.clear();
    this.#hasDir = false;
  }

  #placesFor(sourcePath: string): readonly [string, string] {
    // Made from the whole path, since two exports in different folders can have the same base
    // name.
    const mark = createHash("sha256").update(sourcePath).digest("hex").slice(0, MARK_LENGTH);
    return placesFor(this.#archiveDir, basename(sourcePath), mark);
  }

  #remember(sourcePath: string, archivePath: string): ArchivedEnexFile {
    const { size: sizeBytes } = statSync(archivePath);
    // `filename` is the name of the source, which can differ from that of the copy.
    const file = { sourcePath, archivePath, filename: basename(sourcePath), sizeBytes };
    this.#files.set(sourcePath, file);
    return file;
  }
}
