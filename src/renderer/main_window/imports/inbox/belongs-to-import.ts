import type { ImportSource } from "../../../../../shared/imports/import-input.ts";
import { findImporter } from "../importers.ts";
import { nameOfPath } from "../recognise-export.ts";

/** Whether an import reads this file, be it as one of several or with its folder. */
export function belongsToImport(path: string, kind: string, source: ImportSource): boolean {
  switch (source.type) {
    case "files":
      return source.files.some((file) => liesIn(file.path, path));
    case "file":
      return liesIn(source.path, path);
    case "directory": {
      const name = nameOfPath(path);
      const isMain = findImporter(kind)?.guide.mainFile?.pattern.test(name) === true;
      return liesIn(source.path, path) || (isMain && path.slice(0, -name.length - 1) === source.path);
    }
    default:
      return false;
  }
}

/** One of several exports in an archive has a path below it. */
export const liesIn = (path: string, archive: string): boolean =>
  path === archive || (path.startsWith(archive) && /[\\/]/.test(path.charAt(archive.length)));
