import { readdir, stat } from "node:fs/promises";
import { basename, join, relative, sep } from "node:path";
import { IMPORTABLE_DATASOURCES } from "../../../../../shared/datasources/datasources.ts";
import type { UnpackedSource } from "./unpacked-source.ts";
import { ZipExtractionError } from "./zip-extraction-error.ts";

/** What the importer reads of an unpacked archive: some take a folder, some only files, and many exports lie deeper. */
export async function locateExport(folder: string, plugin: string, member = ""): Promise<UnpackedSource> {
  const importer = IMPORTABLE_DATASOURCES.find(({ id }) => id === plugin)?.importer;
  if (!importer) throw new ZipExtractionError(`Nothing here imports "${plugin}"`);
  const { supportedTypes, supportsDirectory, supportsMultipleFiles, guide } = importer;
  const wanted = join(folder, member);
  if (supportsDirectory !== true && (await stat(wanted)).isFile()) return { type: "file", path: wanted };
  const entries = await readdir(folder, { recursive: true, withFileTypes: true });
  if (supportsDirectory) {
    const { mainFile } = guide;
    const mains = entries.filter(
      (entry) => mainFile?.pattern.test(entry.name) && (entry.isDirectory() || !mainFile.folderOf),
    );
    const files = mains.filter((entry) => entry.isFile());
    // The importer would read one of them, and nobody would miss the others.
    if (mainFile?.isWhole && files.length > 1) throw tellSeveral(files.map(({ name }) => name));
    return { type: "directory", path: findCommonFolder(mains.map(({ parentPath }) => parentPath)) ?? folder };
  }
  const paths = entries
    .filter((entry) => entry.isFile() && supportedTypes.some((type) => endsWith(entry.name, type)))
    .map(({ parentPath, name }) => join(parentPath, name));
  const [path, ...others] = paths;
  if (path === undefined) throw new ZipExtractionError(`No file for "${plugin}" was found`);
  if (others.length === 0) return { type: "file", path };
  if (supportsMultipleFiles) return { type: "files", paths };
  throw tellSeveral(paths.map((each) => basename(each)));
}

const tellSeveral = (names: readonly string[]): ZipExtractionError =>
  new ZipExtractionError(
    `It holds several exports, which can only be imported one by one: ${names.join(", ")}`,
  );

function findCommonFolder([first, ...others]: readonly string[]): string | undefined {
  return others.reduce((common, folder) => {
    if (common === undefined) return common;
    const steps = relative(common, folder).split(sep);
    return join(common, ...steps.filter((step) => step === ".."));
  }, first);
}

const endsWith = (name: string, type: string) => name.toLowerCase().endsWith(`.${type}`);
