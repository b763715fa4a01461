/*
 * Writes, edits, moves and deletes the files of a workspace and records the changes in its
 * manifest. A change waits for its turn in the workspace's queue, has the workspace looked up and
 * its mode checked, then touches the disk first and the manifest entry second; the manifest hash
 * is refreshed last. When the entry can't be stored after a write or a move, the file is taken
 * away or moved back. addFile and requireEntry don't wait for a turn by themselves, so outside
 * callers that add files have to go through inTurn.
 */
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { fsWriteFileExclusiveNoFollow } from "../../../features/import-v2/shared/physical-files.ts";
import { KeyedQueue } from "../memory/history/keyed-queue.ts";
import type { AgentWorkspace, WorkspaceManifestEntry } from "./agent-workspace.ts";
import { AgentWorkspaceError } from "./agent-workspace-error.ts";
import type { AgentWorkspaceStore } from "./agent-workspace-store.ts";
import { validateLogicalPath } from "./validate-logical-path.ts";
import {
  assertMaterializedFileInsideWorkspace,
  inCheckedFolder,
  isThere,
  moveWorkspaceFile,
  prepareMaterializedPath,
  removeInterruptedFile,
  removeWorkspaceFile,
  replaceWorkspaceFile,
} from "./workspace-paths.ts";

export interface WorkspaceFileChangesOptions {
  readonly store: AgentWorkspaceStore;
  readonly idFactory: () => string;
  readonly requireActiveWorkspace: (workspaceId: string) => Promise<AgentWorkspace>;
  readonly refreshWorkspaceManifestHash: (workspaceId: string, now: number) => Promise<void>;
}

interface FileChange {
  readonly workspaceId: string;
  readonly now?: number;
}

export interface FileToDelete extends FileChange {
  readonly logicalPath: string;
  /** Learns what the file holds before that goes. If it fails, nothing goes. */
  readonly beforeLoss?: (present: Uint8Array) => Promise<void>;
}

export interface FileEdit extends FileToDelete {
  readonly bytes: Uint8Array;
}

/**
 * Has no beforeLoss, as a write fails where another file lies instead of replacing it.
 */
export interface NewFile extends Omit<FileEdit, "beforeLoss"> {
  readonly mimeType?: string | null;
  readonly originalName?: string | null;
}

export interface FileMove extends FileChange {
  readonly fromLogicalPath: string;
  readonly toLogicalPath: string;
}

interface FileToAdd {
  readonly rootPath: string;
  readonly entry: WorkspaceManifestEntry;
  readonly bytes: Uint8Array;
  /** What to say when something lies at the path. */
  readonly failure: string;
}

/** How agents write, overwrite, move and delete files of their own. */
export class WorkspaceFileChanges {
  readonly #options: WorkspaceFileChangesOptions;
  // A file that appears between a look at its path and a move to it would be overwritten.
  readonly #queue = new KeyedQueue();

  constructor(options: WorkspaceFileChangesOptions) {
    this.#options = options;
  }

  /** Whoever adds or deletes files waits for the others: a folder that is deleted meanwhile would come back. */
  inTurn<Result>(workspaceId: string, work: () => Promise<Result>): Promise<Result> {
    return this.#queue.run(workspaceId, work);
  }

  write(file: NewFile): Promise<WorkspaceManifestEntry> {
    const { workspaceId, bytes, mimeType = null, originalName = null } = file;
    const now = file.now ?? Date.now();
    return this.#change(workspaceId, async ({ rootPath }) => {
      const logicalPath = validateLogicalPath(file.logicalPath);
      // Only a path without an active entry may hold a leftover. If the manifest has "Notes.md", a
      // write to "notes.md" counts as known, because on a disk that ignores case the cleanup could
      // otherwise delete the existing entry's file when its content matches.
      if (!(await this.#isKnown(workspaceId, logicalPath))) {
        await removeInterruptedFile(rootPath, logicalPath, bytes);
      }
      return this.addFile({
        rootPath,
        bytes,
        failure: "Failed to write workspace file (path already exists or write denied)",
        entry: {
          entryId: this.#options.idFactory(),
          workspaceId,
          logicalPath,
          mimeType,
          originalName,
          resourceUri: null,
          attachmentId: "",
          grantId: "",
          sourceKind: "agent_write",
          custodyTier: "agent_workspace",
          byteCount: bytes.byteLength,
          materializedAt: now,
          revokedAt: null,
        },
      });
    });
  }

  /**
   * Needs an entry and a file on disk. With the entry there but the file gone, beforeLoss is
   * skipped and the replacement reports no success, so the edit ends in write_failed and creates
   * no new file.
   */
  edit(edit: FileEdit): Promise<WorkspaceManifestEntry> {
    const { workspaceId, logicalPath, bytes } = edit;
    return this.#change(workspaceId, async ({ rootPath }) => {
      const entry = await this.requireEntry(workspaceId, validateLogicalPath(logicalPath));
      await tellOfLoss(rootPath, edit);
      // Read after beforeLoss has ended, so a default time marks the replacement and not the start
      // of the call.
      const now = edit.now ?? Date.now();
      const path = await prepareMaterializedPath(rootPath, logicalPath);
      const { success } = await replaceWorkspaceFile(rootPath, path, bytes);
      if (!success) {
        const message = "Failed to edit workspace file (missing target or write denied)";
        throw new AgentWorkspaceError("write_failed", message);
      }
      await assertMaterializedFileInsideWorkspace(rootPath, path);
      return this.#update({ ...entry, byteCount: bytes.byteLength, materializedAt: now }, now);
    });
  }

  move({
    workspaceId,
    fromLogicalPath,
    toLogicalPath,
    now = Date.now(),
  }: FileMove): Promise<WorkspaceManifestEntry> {
    return this.#change(workspaceId, async ({ rootPath }) => {
      const from = join(rootPath, validateLogicalPath(fromLogicalPath));
      validateLogicalPath(toLogicalPath);
      const entry = await this.requireEntry(workspaceId, fromLogicalPath);
      await assertMaterializedFileInsideWorkspace(rootPath, from);
      // A rename would silently replace a file at the destination, so the path must be free in the
      // manifest and on disk. The manifest is asked first: a path taken there fails before folders
      // are made for it.
      const isTaken = await this.#options.store.findManifestEntry(workspaceId, toLogicalPath);
      const to = isTaken ? undefined : await prepareMaterializedPath(rootPath, toLogicalPath);
      if (!to || (await isThere(to))) {
        const message = "Failed to move workspace file (destination already exists)";
        throw new AgentWorkspaceError("write_failed", message);
      }
      await moveWorkspaceFile(rootPath, from, to);
      await assertMaterializedFileInsideWorkspace(rootPath, to);
      const moved = { ...entry, logicalPath: toLogicalPath, materializedAt: now };
      // If the entry can't be updated, the file goes back to where its old entry says it lies.
      return this.#update(moved, now, () => moveWorkspaceFile(rootPath, to, from));
    });
  }

  /**
   * Deletes from disk before marking the entry revoked. After a stop in between, the entry is
   * still active, so the same deletion can be repeated: the missing file skips beforeLoss and the
   * removal, and only the mark is made.
   */
  delete(file: FileToDelete): Promise<WorkspaceManifestEntry> {
    const { workspaceId, logicalPath } = file;
    return this.#change(workspaceId, async ({ rootPath }) => {
      const entry = await this.requireEntry(workspaceId, validateLogicalPath(logicalPath));
      await tellOfLoss(rootPath, file);
      const now = file.now ?? Date.now();
      await removeWorkspaceFile(rootPath, logicalPath);
      return this.#update({ ...entry, revokedAt: now }, now);
    });
  }

  /**
   * Puts a new file on disk together with its entry. It neither queues nor checks the mode; write
   * has both done before calling it.
   */
  async addFile({ rootPath, entry, bytes, failure }: FileToAdd): Promise<WorkspaceManifestEntry> {
    const path = await prepareMaterializedPath(rootPath, entry.logicalPath);
    const { success } = await inCheckedFolder(rootPath, path, (held) =>
      fsWriteFileExclusiveNoFollow(held, bytes),
    );
    if (!success) throw new AgentWorkspaceError("write_failed", failure);
    // Looked at again after writing, as a folder may have become a link since the path was
    // prepared.
    await assertMaterializedFileInsideWorkspace(rootPath, path);
    const { store, refreshWorkspaceManifestHash } = this.#options;
    // Without its entry, the file would only be in the way.
    await orUndo(store.saveManifestEntry(entry), () => removeWorkspaceFile(rootPath, entry.logicalPath));
    await refreshWorkspaceManifestHash(entry.workspaceId, entry.materializedAt);
    return entry;
  }

  async requireEntry(workspaceId: string, logicalPath: string): Promise<WorkspaceManifestEntry> {
    const entry = await this.#options.store.findManifestEntry(workspaceId, logicalPath);
    if (entry) return entry;
    throw new AgentWorkspaceError("manifest_entry_missing", "Workspace file is not in the active manifest");
  }

  /** Some file systems hold names for equal that differ in case, or in how an accent is encoded. */
  async #isKnown(workspaceId: string, logicalPath: string): Promise<boolean> {
    // Composed and decomposed accents become one form, then case is dropped: "É.md" and "é.md" in
    // either encoding give the same key.
    const toKey = (path: string) => path.normalize("NFC").toLowerCase();
    const entries = await this.#options.store.listManifestEntries(workspaceId);
    return entries.some((entry) => !entry.revokedAt && toKey(entry.logicalPath) === toKey(logicalPath));
  }

  #change(
    workspaceId: string,
    change: (workspace: AgentWorkspace) => Promise<WorkspaceManifestEntry>,
  ): Promise<WorkspaceManifestEntry> {
    return this.inTurn(workspaceId, async () => {
      const workspace = await this.#options.requireActiveWorkspace(workspaceId);
      // Checked inside the turn, since the mode may have changed while the call waited.
      if (workspace.mode === "write_enabled") return change(workspace);
      const message = "Agent workspace is not write-enabled";
      throw new AgentWorkspaceError("write_mode_requires_checkpoint", message);
    });
  }

  async #update(
    entry: WorkspaceManifestEntry,
    now: number,
    undo = async () => {},
  ): Promise<WorkspaceManifestEntry> {
    const { store, refreshWorkspaceManifestHash } = this.#options;
    await orUndo(store.updateManifestEntry(entry), undo);
    // The refresh is given the workspace's id but not the entry, so the changed entry has to be
    // stored before.
    await refreshWorkspaceManifestHash(entry.workspaceId, now);
    return entry;
  }
}

/** A file that is gone already has nothing to lose. */
async function tellOfLoss(rootPath: string, { logicalPath, beforeLoss }: FileToDelete): Promise<void> {
  const path = join(rootPath, logicalPath);
  // A dangling link counts as there, but finding its real location fails, which stops the change
  // before anything is lost.
  if (!beforeLoss || !(await isThere(path))) return;
  await beforeLoss(await readFile(await assertMaterializedFileInsideWorkspace(rootPath, path)));
}

async function orUndo(step: Promise<void>, undo: () => Promise<void>): Promise<void> {
  try {
    await step;
  } catch (error) {
    // The first error is passed on once the undo has worked; if the undo fails, its own error
    // takes that place.
    await undo();
    throw error;
  }
}
