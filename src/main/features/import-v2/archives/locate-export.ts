import type { Dirent } from "node:fs";
import { readdir, stat } from "node:fs/promises";
import { basename, dirname, join, relative, sep } from "node:path";
import { IMPORTABLE_DATASOURCES } from "../../../../../shared/datasources/datasources.ts";
import { CLAUDE } from "../../../../../shared/datasources/sources/claude.ts";
import { nameOfPart } from "../plugins/claude/export-parts.ts";
import { isOfType } from "../recognition/is-of-type.ts";
import { readsSingleFiles } from "./needs-file.ts";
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
  const { mainFile } = guide;
  const folderOfParts = plugin === CLAUDE.id ? findFolderOfParts(entries) : undefined;
  if (folderOfParts !== undefined) return { type: "directory", path: folderOfParts };
  // Records of several kinds can lie in one folder, which their importers don't take.
  if (supportsDirectory && (mainFile || !readsSingleFiles(importer))) {
    const { pattern, folderOf } = mainFile ?? {};
    const isKnownBy = (entry: Dirent) =>
      folderOf
        ? entry.isDirectory() && entries.some((each) => folderOf.test(each.name) && liesBelow(each, entry))
        : entry.isFile();
    const mains = entries.filter((entry) => pattern?.test(entry.name) && isKnownBy(entry));
    // The importer would read one of them, and nobody would miss the others.
    if (mainFile?.isWhole && mains.length > 1) throw tellSeveral(mains.map(({ name }) => name));
    return { type: "directory", path: findCommonFolder(mains.map(({ parentPath }) => parentPath)) ?? folder };
  }
  const paths = entries
    .filter((entry) => entry.isFile() && isOfType(entry.name, supportedTypes))
    .map(({ parentPath, name }) => join(parentPath, name));
  const [path, ...others] = paths;
  if (path === undefined) throw new ZipExtractionError(`No file for "${plugin}" was found`);
  // Where records go by their files, a single one does so too: the next export may have more.
  if (supportsMultipleFiles && (others.length > 0 || supportsDirectory)) return { type: "files", paths };
  if (others.length === 0) return { type: "file", path };
  throw tellSeveral(paths.map((each) => basename(each)));
}

const tellSeveral = (names: readonly string[]): ZipExtractionError =>
  new ZipExtractionError(
    `It holds several exports, which can only be imported one by one: ${names.join(", ")}`,
  );

const liesBelow = ({ parentPath }: Dirent, folder: Dirent): boolean =>
  `${parentPath}${sep}`.startsWith(`${join(folder.parentPath, folder.name)}${sep}`);

/** Where the parts lie in which Claude hands out an export. */
function findFolderOfParts(entries: readonly Dirent[]): string | undefined {
  const parts = entries
    .filter(({ name }) => /^(?:conversations\.json|projects(?:\.json)?)$/.test(name))
    .map(({ parentPath }) => parentPath)
    .filter((folder) => nameOfPart(basename(folder)));
  return findCommonFolder(parts.map(dirname));
}

function findCommonFolder([first, ...others]: readonly string[]): string | undefined {
  return others.reduce((common, folder) => {
    if (common === undefined) return common;
    const steps = relative(common, folder).split(sep);
    return join(common, ...steps.filter((step) => step === ".."));
  }, first);
}
