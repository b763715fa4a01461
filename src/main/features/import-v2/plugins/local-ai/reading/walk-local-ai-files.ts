/*
 * Walks a folder depth first and yields its files one at a time, in sorted order within each
 * folder. Every folder and file is resolved to its real location and compared with that of the
 * root, so links are followed as long as they end inside. One `Walk` object goes down through the
 * recursion and carries the callbacks, the real root and the folders already entered. What is left
 * out for lying outside, or for being unreadable, is told through the callbacks and does not end
 * the walk.
 */
import type { Stats } from "node:fs";
import { realpath, stat } from "node:fs/promises";
import { isPathPermitted } from "../../../../../database/context/is-path-permitted.ts";
import type { PluginContext } from "../../../framework/plugin-context.ts";
import { SKIP_SEGMENTS } from "../policy/skip-segments.ts";
import { isExpectedLiveSourceFsError } from "./live-source-errors.ts";
import type { LocalAiManagedRoot } from "./resolve-managed-root.ts";

export interface WalkedFile {
  readonly absolutePath: string;
  /** Below the root, with "/" between its parts. */
  readonly relativePath: string;
  readonly stat: Stats;
}

export interface WalkOptions {
  readonly skippedDirectoryNames?: ReadonlySet<string>;
  readonly onDirectoryReadError?: (path: string, relativePath: string) => void;
  readonly onSymlinkOutOfRoot?: (relativePath: string) => void;
  readonly onPathOutOfRoot?: (relativePath: string) => void;
}

interface Walk extends WalkOptions {
  readonly context: PluginContext;
  readonly realRoot: string;
  /**
   * Real locations of the folders entered, shared by the whole walk. Files are not remembered, so
   * a link to a file inside the root yields that file under the link's path too.
   */
  readonly visited: Set<string>;
}

/** Of these names, neither files nor folders are looked at. */
export const DEFAULT_LOCAL_AI_SKIPPED_DIRECTORY_NAMES = SKIP_SEGMENTS;

export function walkLocalAiManagedRoot(
  context: PluginContext,
  { appHomePath }: LocalAiManagedRoot,
  options?: WalkOptions,
): AsyncGenerator<WalkedFile> {
  return walkLocalAiFiles(context, appHomePath, options);
}

/** All files below a folder that really lie there: links may lead around in it, but not out of it. */
export async function* walkLocalAiFiles(
  context: PluginContext,
  rootPath: string,
  options: WalkOptions = {},
): AsyncGenerator<WalkedFile> {
  // Not caught, unlike the lookups further down: without a real root there is nothing to compare
  // with, so the caller gets the error.
  const realRoot = await locate(context, rootPath);
  yield* walkFolder(rootPath, "", { ...options, context, realRoot, visited: new Set() });
}

async function* walkFolder(folder: string, relativeFolder: string, walk: Walk): AsyncGenerator<WalkedFile> {
  const { context, realRoot, skippedDirectoryNames = DEFAULT_LOCAL_AI_SKIPPED_DIRECTORY_NAMES } = walk;
  context.cancellationToken.throwIfCancelled();
  for (const name of await enterFolder(folder, relativeFolder, walk)) {
    context.cancellationToken.throwIfCancelled();
    if (skippedDirectoryNames.has(name)) continue;
    const absolutePath = context.fsApi.join(folder, name);
    const relativePath = relativeFolder ? `${relativeFolder}/${name}` : name;
    // The context would refuse to look at what a link leads to outside, which is to be told.
    const stats = await stat(context.fsApi.toPhysicalPath(absolutePath)).catch(() => undefined);
    // `stat` follows links, so a linked folder is entered here as well, and `enterFolder` decides
    // whether it may be.
    if (stats?.isDirectory()) yield* walkFolder(absolutePath, relativePath, walk);
    // A broken link has no stats and is passed over without a callback, as is anything that is
    // neither file nor folder.
    if (!stats?.isFile()) continue;
    const location = await locate(context, absolutePath).catch(() => undefined);
    const isInside = location !== undefined && isPathPermitted(location, [realRoot]);
    if (isInside) yield { absolutePath, relativePath, stat: stats };
    else walk.onPathOutOfRoot?.(relativePath);
  }
}

async function enterFolder(folder: string, relativeFolder: string, walk: Walk): Promise<readonly string[]> {
  const { context, realRoot, visited, onDirectoryReadError, onSymlinkOutOfRoot } = walk;
  const location = await locate(context, folder).catch(() => undefined);
  if (location === undefined) {
    onDirectoryReadError?.(folder, relativeFolder);
    return [];
  }
  if (!isPathPermitted(location, [realRoot])) {
    onSymlinkOutOfRoot?.(relativeFolder);
    return [];
  }
  if (visited.has(location)) return [];
  // Marked before its contents are walked, so a link from below back to this folder finds it
  // visited and the recursion ends.
  visited.add(location);
  const names = await safeReadDirectory(context, folder);
  if (!names) onDirectoryReadError?.(folder, relativeFolder);
  // Sorting makes the order independent of the file system; an unreadable folder counts as empty.
  return names?.toSorted() ?? [];
}

/** The names in a folder, unless it has changed since it was found. */
export async function safeReadDirectory(
  { fsApi, pushWarning }: Pick<PluginContext, "fsApi" | "pushWarning">,
  path: string,
): Promise<readonly string[] | null> {
  try {
    return await fsApi.readdir(path);
  } catch (error) {
    // Only the errors expected of a source in use become a warning; others end the walk.
    if (!isExpectedLiveSourceFsError(error)) throw error;
    pushWarning({
      code: "LOCAL_AI_DIRECTORY_READ_SKIPPED",
      message: "Skipped local AI directory that could not be read during live scan",
      details: { path },
    });
    return null;
  }
}

function locate({ fsApi }: PluginContext, path: string): Promise<string> {
  return realpath(fsApi.toPhysicalPath(path));
}
