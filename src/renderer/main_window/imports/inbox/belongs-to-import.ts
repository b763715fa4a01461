import type { ImportRun } from "../import-run.ts";
import { findImporter } from "../importers.ts";
import { nameOfPath } from "../recognise-export.ts";

type Reading = Pick<ImportRun, "datasourceName" | "source" | "files">;

/** Whether an import reads this file, be it as one of several or with its folder. */
export function belongsToImport(path: string, { datasourceName, source, files }: Reading): boolean {
  if (files) return files.some((file) => liesIn(file, path));
  if (!source) return false;
  const name = nameOfPath(path);
  const isMain = findImporter(datasourceName)?.guide.mainFile?.pattern.test(name) === true;
  return liesIn(source, path) || (isMain && path.slice(0, -name.length - 1) === source);
}

/** One of several exports in an archive has a path below it. */
export const liesIn = (path: string, archive: string): boolean =>
  path === archive || (path.startsWith(archive) && /[\\/]/.test(path.charAt(archive.length)));
