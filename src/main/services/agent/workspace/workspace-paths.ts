import { constants } from "node:fs";
import { access, lstat, mkdir, open, readdir, readFile, realpath, rename, rm } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { rmdirWithRetry } from "../../../core/platform/delete-with-retry.ts";
import {
  fsAtomicWriteRename,
  fsWriteFileExclusiveNoFollow,
} from "../../../features/import-v2/shared/physical-files.ts";
import { isInside } from "../../../filesystem/guards/is-inside.ts";
import { realLocation } from "../../../filesystem/guards/real-location.ts";
import { hasErrorCode } from "../../../libs/has-error-code.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { AgentWorkspaceError } from "./agent-workspace-error.ts";
import { validateLogicalPath } from "./validate-logical-path.ts";

const logger = OTelLoggerFactory.getLogger("kestrune.agent.workspace");

/** Where a file will lie. Its folder is made, but nothing outside the workspace, wherever links may lead. */
export async function prepareMaterializedPath(rootPath: string, logicalPath: string): Promise<string> {
  const root = await realpath(rootPath);
  const path = join(rootPath, validateLogicalPath(logicalPath));
  const folder = dirname(path);
  assertInside(root, await realLocation(folder));
  await mkdir(folder, { recursive: true });
  assertInside(root, await realpath(folder));
  await assertMaterializationTargetSafe(path);
  return path;
}

/**
 * Changes a file in the very folder that was checked, even if a link takes that folder's place meanwhile. Only Linux can name
 * the files of a folder that is held open. Elsewhere, that moment stays.
 */
export async function inCheckedFolder<Result>(
  rootPath: string,
  path: string,
  change: (path: string) => Promise<Result>,
): Promise<Result> {
  if (process.platform !== "linux") return change(path);
  await using folder = await open(dirname(path), constants.O_RDONLY | constants.O_DIRECTORY);
  const held = `/proc/self/fd/${folder.fd}`;
  assertInside(await realpath(rootPath), await realpath(held));
  return await change(join(held, basename(path)));
}

export function moveWorkspaceFile(rootPath: string, from: string, to: string): Promise<void> {
  return inCheckedFolder(rootPath, from, (source) =>
    inCheckedFolder(rootPath, to, (target) => rename(source, target)),
  );
}

/** Returns where the file really lies. */
export async function assertMaterializedFileInsideWorkspace(
  rootPath: string,
  filePath: string,
): Promise<string> {
  const [root, file] = await Promise.all([realpath(rootPath), realpath(filePath)]);
  assertInside(root, file);
  return file;
}

/**
 * Replaces a file that is there. Whoever reads it meanwhile, also after a crash or on a full disk, finds the old or the new
 * content whole.
 */
export async function replaceWorkspaceFile(
  rootPath: string,
  path: string,
  bytes: Uint8Array,
): Promise<{ readonly success: boolean }> {
  const unfinished = unfinishedFileOf(rootPath);
  await rm(unfinished, { force: true });
  try {
    await access(path, constants.W_OK);
    const written = await fsWriteFileExclusiveNoFollow(unfinished, bytes);
    if (written.success) {
      await inCheckedFolder(rootPath, path, (held) => fsAtomicWriteRename(unfinished, held));
    }
    return written;
  } catch (error) {
    logger.warn("A file of an agent could not be replaced", { error: messageOf(error) });
    return { success: false };
  } finally {
    await rm(unfinished, { force: true });
  }
}

/**
 * Where the application ended before a new file had its entry, the file or its beginning lies in the way of the next attempt
 * to write the same.
 */
export async function removeInterruptedFile(
  rootPath: string,
  logicalPath: string,
  bytes: Uint8Array,
): Promise<void> {
  const path = join(rootPath, logicalPath);
  const status = await statusOf(path);
  if (!status?.isFile() || status.size > bytes.byteLength) return;
  await inCheckedFolder(rootPath, path, async (held) => {
    const left = await readFile(held);
    if (left.equals(bytes.subarray(0, left.byteLength))) await rm(held);
  });
}

/** One that is gone already, such as after an interrupted deletion, is no failure. */
export async function removeWorkspaceFile(rootPath: string, logicalPath: string): Promise<void> {
  const path = join(rootPath, validateLogicalPath(logicalPath));
  if (!(await isThere(path))) return;
  await assertMaterializedFileInsideWorkspace(rootPath, path);
  await inCheckedFolder(rootPath, path, (held) => rm(held, { force: true }));
}

/** Whether there is anything at the path, be it a link that leads nowhere. */
export async function isThere(path: string): Promise<boolean> {
  return (await statusOf(path)) !== undefined;
}

/** Deletes a workspace's folder, and only ever a folder below the one that holds them all. */
export async function removeWorkspaceRoot(storageRoot: string, rootPath: string): Promise<void> {
  if (!(await isThere(rootPath))) return;
  const [storage, root] = await Promise.all([realpath(storageRoot), realpath(rootPath)]);
  if (root === storage) throw escapeOf("path escapes its root");
  assertInside(storage, root);
  await rm(unfinishedFileOf(root), { force: true });
  await rmdirWithRetry(root);
}

/** Turns any id into the name of one folder, and different ids into different names. */
export function toPathSegment(id: string): string {
  // No id's name is a mere percent sign.
  if (id === "") return "%";
  return encodeURIComponent(id).replace(/[.!~*'()]/g, (sign) => `%${sign.charCodeAt(0).toString(16)}`);
}

/** The folders of a folder, with the ids after which they are named. Those with other names aren't ours. */
export async function listFoldersById(
  folder: string,
): Promise<{ readonly id: string; readonly path: string }[]> {
  const entries = await readdir(folder, { withFileTypes: true });
  return entries
    .filter((entry) => entry.isDirectory())
    .flatMap(({ name }) => {
      const id = idOfPathSegment(name);
      return id === undefined ? [] : [{ id, path: join(folder, name) }];
    });
}

function idOfPathSegment(name: string): string | undefined {
  try {
    const id = decodeURIComponent(name);
    return toPathSegment(id) === name ? id : undefined;
  } catch {
    return undefined;
  }
}

/** Beside the workspace: nobody takes it for a file of the agent's there. */
const unfinishedFileOf = (rootPath: string) => `${rootPath}.unfinished`;

async function assertMaterializationTargetSafe(path: string): Promise<void> {
  if ((await statusOf(path))?.isSymbolicLink()) throw escapeOf("target escapes its root");
}

async function statusOf(path: string) {
  try {
    return await lstat(path);
  } catch (error) {
    if (hasErrorCode(error, "ENOENT")) return undefined;
    throw error;
  }
}

function assertInside(root: string, path: string): void {
  if (!isInside(root, path)) throw escapeOf("path escapes its root");
}

const escapeOf = (what: string) =>
  new AgentWorkspaceError("workspace_path_escape", `Workspace materialization ${what}`);
