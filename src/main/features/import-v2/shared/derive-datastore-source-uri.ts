import type { ImportSource } from "../../../../../shared/imports/import-input.ts";
import { fromSystemPath } from "../../../filesystem/worker/system-path.ts";
import { normalizeSourceUri } from "../../../services/datastore/normalize-source-uri.ts";

/** Under which address a datastore remembers what it was imported from; "" when that is no single file or folder. */
export function deriveDatastoreSourceUri(source: ImportSource): string {
  const path = pathOf(source);
  return normalizeSourceUri(path.startsWith("system://") ? fromSystemPath(path) : path);
}

function pathOf(source: ImportSource): string {
  switch (source.type) {
    case "file":
    case "directory":
      return source.path;
    case "files":
      return source.files.length === 1 ? source.files[0]!.path : "";
    default:
      return "";
  }
}
