import { existsSync, statSync } from "node:fs";
import { dirname, join, relative, sep } from "node:path";
import { isInside } from "../../../../filesystem/guards/is-inside.ts";
import type { WorkerFsApi } from "../../../../filesystem/worker/worker-fs-api.ts";
import { normalizeSourceUri } from "../../../../services/datastore/normalize-source-uri.ts";
import { findArchive } from "../../archives/find-archive.ts";
import { UNPACKED_FOLDER } from "../../archives/unpacked-source.ts";
import type { PipelineContext } from "../../framework/pipeline-context.ts";

/** The form in which the vault remembers where a chosen file lies. */
export const placeOf = (path: string, fsApi: Pick<WorkerFsApi, "toPhysicalPath">): string =>
  normalizeSourceUri(fsApi.toPhysicalPath(path));

/** Whoever repairs a source may have its archive read in place of it. */
export const isReadFromCopy = ({ input: { metadata } }: Pick<PipelineContext, "input">): boolean =>
  metadata?.originalSourceUri !== undefined && metadata.trigger?.startsWith("reprocess") === true;

/**
 * Where somebody has a file or folder that an import reads. What was unpacked for it lies in its archive, and the copy of a
 * folder where that was read.
 */
export function originalPlaceOf(
  path: string,
  { input, fsApi }: Pick<PipelineContext, "input" | "fsApi">,
): string {
  const { metadata, source } = input;
  const place = placeOf(path, fsApi);
  if (isReadFromCopy({ input }) && source.type === "directory") {
    const { copiedFrom, originalSourceUri = "" } = metadata!;
    const way = relative(placeOf(source.path, fsApi), place);
    return way === "" ? (copiedFrom ?? originalSourceUri) : join(copiedFrom ?? originalSourceUri, way);
  }
  const unpacked = placeOf(fsApi.join(fsApi.getTempDir(), UNPACKED_FOLDER), fsApi);
  const original = metadata?.originalSourceUri;
  if (!original || !isInside(unpacked, place)) return place;
  const archive = findArchive(original)?.zipPath ?? original;
  return join(dirname(archive), relative(unpacked, place));
}

/** Whether a place is an archive, or lies in one. */
export const isPacked = (path: string): boolean => /\.zip$/i.test(path) || findArchive(path) !== undefined;

/** From a folder down to a file in it, with "/" between the names. */
export const pathWithin = (folder: string, path: string): string =>
  relative(folder, path).replaceAll(sep, "/");

/** Whether a file or folder has left its place. If its whole drive is away, or it lay in an archive, nobody knows. */
export const isGone = (path: string): boolean =>
  !existsSync(path) && statSync(dirname(path), { throwIfNoEntry: false })?.isDirectory() === true;
