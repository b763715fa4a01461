import type { Dirent } from "node:fs";
import type { PipelineContext } from "../framework/pipeline-context.ts";

/** Tells what the archive of a folder leaves out, by its name: "X/**" excludes folders called X. */
export function createArchiveExclusion(
  patterns: readonly string[],
  { fsApi }: Pick<PipelineContext, "fsApi">,
): (entry: Dirent) => boolean {
  const excluded = patterns.map((pattern) => fsApi.globToRegex(pattern));
  const closedFolders = patterns
    .filter((pattern) => pattern.endsWith("/**"))
    .map((pattern) => fsApi.globToRegex(pattern.slice(0, -"/**".length)));
  return (entry) => {
    const expressions = entry.isDirectory() ? [...excluded, ...closedFolders] : excluded;
    return expressions.some((expression) => expression.test(entry.name));
  };
}
