import { existsSync } from "node:fs";
import { dirname, relative, sep } from "node:path";
import type { WorkerFsApi } from "../../../../filesystem/worker/worker-fs-api.ts";
import { normalizeSourceUri } from "../../../../services/datastore/normalize-source-uri.ts";

/** The form in which the vault remembers where a chosen file lies. */
export const placeOf = (path: string, fsApi: Pick<WorkerFsApi, "toPhysicalPath">): string =>
  normalizeSourceUri(fsApi.toPhysicalPath(path));

/** From a folder down to a file in it, with "/" between the names. */
export const pathWithin = (folder: string, path: string): string =>
  relative(folder, path).replaceAll(sep, "/");

/** Whether a file or folder has left its place. If its whole drive is away, nobody knows. */
export const isGone = (path: string): boolean => !existsSync(path) && existsSync(dirname(path));
