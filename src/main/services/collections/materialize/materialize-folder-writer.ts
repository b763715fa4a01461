/*
 * Fills a snapshot under a hidden temporary name inside the destination and renames it once it is
 * whole. The order of calls is `beginStaging`, then `writeStaged` as often as needed, then
 * `commit`, or `cleanup` after a failure. Final names are promised in memory in the meantime,
 * which keeps snapshots that run at once from aiming for the same one. Temporary folders are also
 * noted outside this class before they are made, so that one left by a killed process can be found
 * later.
 */
import { randomUUID } from "node:crypto";
import { mkdir, realpath, rm } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { AtomicOperations } from "../../../filesystem/atomic/atomic-operations.ts";
import { PathBlacklist } from "../../../filesystem/guards/path-blacklist.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { pathExists } from "../../../libs/path-exists.ts";
import { nameChosenFolder } from "../../export/name-chosen-folder.ts";
import { prepareOutputFolder } from "../../export/output-folder.ts";
import { firstFreePath, renameToFreePath } from "../../export/packaging/package-folder.ts";
import type { UnfinishedFolders } from "./unfinished-folders.ts";

/** A folder that is filled beside its final place, and hidden until it is complete. */
export interface SnapshotStaging {
  /**
   * The destination with its symlinks resolved. Both other paths are direct children of it.
   */
  readonly canonicalRoot: string;
  /**
   * The intended final path. `commit` may have to choose another, so only its return value tells
   * where the folder lies.
   */
  readonly targetDir: string;
  readonly tempDir: string;
  readonly folderName: string;
}

type StagingRefusal =
  | "invalid-folder-name"
  | "destination-unwritable"
  | "blacklisted-destination"
  | "path-escape"
  | "write-failed";

export type BegunStaging =
  | { readonly ok: true; readonly staging: SnapshotStaging }
  | { readonly ok: false; readonly reason: StagingRefusal; readonly message: string };

/**
 * Allows single dots between words: `_snapshot.json` passes, while `../x`, `.hidden` and `a..b` do
 * not.
 */
const PLAIN_FILE_NAME = /^[\w-]+(\.[\w-]+)*$/;

/** Writes snapshots so that a destination holds whole ones only. */
export class MaterializeFolderWriter {
  readonly #unfinished: Pick<UnfinishedFolders, "begin" | "end">;
  readonly #randomSuffix: () => string;
  /** Where the folders will lie that are being filled, which is written in them. */
  readonly #promisedPaths = new Set<string>();

  constructor(
    unfinished: Pick<UnfinishedFolders, "begin" | "end">,
    randomSuffix = () => randomUUID().replaceAll("-", "").slice(0, 12),
  ) {
    this.#unfinished = unfinished;
    this.#randomSuffix = randomSuffix;
  }

  async beginStaging(outputPath: string, wantedName: string): Promise<BegunStaging> {
    // `basename` differs from a name that holds a separator, so `../Trip` is refused. Two dots in
    // a row are refused anywhere, even in `a..b`.
    if (!wantedName || basename(wantedName) !== wantedName || wantedName.includes("..")) {
      return refuse("invalid-folder-name", "Invalid materialize folder name");
    }
    if (isProtected(outputPath)) return refuse("blacklisted-destination", "Destination is protected");
    // Only the window asks for snapshots, with a folder that its user chose.
    const refusal = await prepareOutputFolder(outputPath, "renderer");
    if (refusal) return refuse("destination-unwritable", refusal);
    let canonicalRoot: string;
    try {
      canonicalRoot = await realpath(outputPath);
    } catch (error) {
      return refuse("destination-unwritable", messageOf(error));
    }
    // The first candidate that is free is promised in the same step. If `Trip` already exists,
    // this gives `Trip-2`.
    const targetDir = await firstFreePath(join(canonicalRoot, wantedName), (path) => this.#isTaken(path));
    const begun = await this.#createStaging(canonicalRoot, targetDir);
    // A refused staging reaches neither `commit` nor `cleanup`, so the promise must be taken back
    // here, or the name would stay taken for as long as this writer lives.
    if (!begun.ok) this.#promisedPaths.delete(targetDir);
    return begun;
  }

  /** If not, the path is promised to whoever asks. */
  async #isTaken(path: string): Promise<boolean> {
    // The disk is asked first because that waits. Between the look into the set and the `add`
    // nothing is awaited, so two calls cannot both be promised the same path.
    if ((await pathExists(path)) || this.#promisedPaths.has(path)) return true;
    this.#promisedPaths.add(path);
    return false;
  }

  async #createStaging(canonicalRoot: string, targetDir: string): Promise<BegunStaging> {
    const folderName = basename(targetDir);
    const tempDir = join(canonicalRoot, `.${folderName}.tmp-${this.#randomSuffix()}`);
    // A wanted name of `.`, for instance, gets past the name check but joins to the root itself
    // instead of a child of it.
    if (dirname(targetDir) !== canonicalRoot) {
      return refuse("path-escape", "Package path escapes destination root");
    }
    if (dirname(tempDir) !== canonicalRoot) {
      return refuse("path-escape", "Staging path escapes destination root");
    }
    // Checked again on the resolved path, since `outputPath` may be a symlink that leads to a
    // protected folder.
    if (isProtected(targetDir)) return refuse("blacklisted-destination", "Destination is protected");
    if (await pathExists(tempDir)) return refuse("path-escape", "Staging path is already occupied");
    try {
      // Noted before it exists: a kill between the two steps leaves a note without a folder, not a
      // folder that nobody knows of.
      await this.#unfinished.begin(tempDir);
      await mkdir(tempDir);
    } catch (error) {
      // Only the note is dropped. `mkdir` also fails when the folder already exists, and then it
      // belongs to somebody else.
      await this.#unfinished.end(tempDir);
      return refuse("write-failed", nameChosenFolder(messageOf(error), canonicalRoot));
    }
    return { ok: true, staging: { canonicalRoot, targetDir, tempDir, folderName } };
  }

  async writeStaged({ tempDir }: SnapshotStaging, fileName: string, content: string): Promise<void> {
    if (!PLAIN_FILE_NAME.test(fileName)) throw new Error(`Invalid staged file name: ${fileName}`);
    try {
      await AtomicOperations.atomicWrite(join(tempDir, fileName), content);
    } catch (cause) {
      // The runner reports the message of the `cause`, not this one.
      throw new Error(`Failed to write staged file: ${fileName}`, { cause });
    }
  }

  /** Gives the folder's final path. Another snapshot may have taken the name meanwhile. */
  async commit({ tempDir, targetDir }: SnapshotStaging): Promise<string> {
    const folderPath = await renameToFreePath(tempDir, targetDir);
    // Given up only after the rename, when the folder on disk itself shows that the name is taken.
    this.#promisedPaths.delete(targetDir);
    await this.#unfinished.end(tempDir);
    return folderPath;
  }

  async cleanup({ tempDir, targetDir }: SnapshotStaging): Promise<void> {
    this.#promisedPaths.delete(targetDir);
    try {
      await rm(tempDir, { recursive: true, force: true });
      // Reached only if the deletion worked. A folder that was already gone counts as deleted,
      // because of `force`.
      await this.#unfinished.end(tempDir);
    } catch {
      // It stays noted, and the next start tries again.
    }
  }
}

/**
 * Whatever the validator throws, for whatever reason, counts as protected.
 */
function isProtected(path: string): boolean {
  try {
    PathBlacklist.validate(path, "write");
    return false;
  } catch {
    return true;
  }
}

const refuse = (reason: StagingRefusal, message: string): BegunStaging => ({ ok: false, reason, message });
