import { relative, sep } from "node:path";
import type { WorkerFsApi } from "../../../../filesystem/worker/worker-fs-api.ts";
import { normalizeSourceUri } from "../../../../services/datastore/normalize-source-uri.ts";

/** The form in which the vault remembers where a chosen file lies. */
export const placeOf = (path: string, fsApi: Pick<WorkerFsApi, "toPhysicalPath">): string =>
  normalizeSourceUri(fsApi.toPhysicalPath(path));

/** From a folder down to a file in it, with "/" between the names. */
export const pathWithin = (folder: string, path: string): string =>
  relative(folder, path).replaceAll(sep, "/");
