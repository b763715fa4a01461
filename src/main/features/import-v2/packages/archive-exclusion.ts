import type { Dirent } from "node:fs";
import { join } from "node:path";
import type { PipelineContext } from "../framework/pipeline-context.ts";
import { pathWithin } from "../shared/source-files/place-of.ts";

/**
 * Tells what the archive of a folder leaves out: by its name, where "X/**" excludes folders called X, or with "/" at the
 * beginning just what lies at that place.
 */
export function createArchiveExclusion(
  patterns: readonly string[],
  folder: string,
  { fsApi }: Pick<PipelineContext, "fsApi">,
): (entry: Dirent) => boolean {
  const root = fsApi.toPhysicalPath(folder);
  const isPlace = (pattern: string) => pattern.startsWith("/");
  const places = new Set(patterns.filter(isPlace).map((pattern) => pattern.slice(1).normalize()));
  const names = patterns.filter((pattern) => !isPlace(pattern));
  const excluded = names.map((pattern) => fsApi.globToRegex(pattern));
  const closedFolders = names
    .filter((pattern) => pattern.endsWith("/**"))
    .map((pattern) => fsApi.globToRegex(pattern.slice(0, -"/**".length)));
  return (entry) => {
    const expressions = entry.isDirectory() ? [...excluded, ...closedFolders] : excluded;
    if (expressions.some((expression) => expression.test(entry.name))) return true;
    return places.size > 0 && places.has(pathWithin(root, join(entry.parentPath, entry.name)).normalize());
  };
}
