import { readdir, stat } from "node:fs/promises";
import { basename, dirname, join, relative, sep } from "node:path";
import type { ImporterDescriptor } from "../../../../../shared/datasources/datasource-descriptor.ts";
import { IMPORTABLE_DATASOURCES } from "../../../../../shared/datasources/datasources.ts";
import { CLAUDE } from "../../../../../shared/datasources/sources/claude.ts";
import { isInside } from "../../../filesystem/guards/is-inside.ts";
import { nameOfPart } from "../plugins/claude/export-parts.ts";
import { isOfType } from "../recognition/is-of-type.ts";
import { readsSingleFiles } from "./needs-file.ts";
import type { UnpackedSource } from "./unpacked-source.ts";
import { ZipExtractionError } from "./zip-extraction-error.ts";

/** A file or folder of an archive, unpacked or not. */
interface ArchiveEntry {
  readonly path: string;
  readonly name: string;
  readonly isDirectory: boolean;
}

/** What the importer reads of an unpacked archive: some take a folder, some only files, and many exports lie deeper. */
export async function locateExport(folder: string, plugin: string, member = ""): Promise<UnpackedSource> {
  const importer = IMPORTABLE_DATASOURCES.find(({ id }) => id === plugin)?.importer;
  if (!importer) throw new ZipExtractionError(`Nothing here imports "${plugin}"`);
  const { supportsDirectory, supportsMultipleFiles, guide } = importer;
  const wanted = join(folder, member);
  if (supportsDirectory !== true && (await stat(wanted)).isFile()) return { type: "file", path: wanted };
  const entries = await listEntries(folder, wanted);
  const { mainFile } = guide;
  const folderOfParts = plugin === CLAUDE.id ? findFolderOfParts(entries) : undefined;
  if (folderOfParts !== undefined) return { type: "directory", path: folderOfParts };
  // Records of several kinds can lie in one folder, which their importers don't take.
  if (supportsDirectory && (mainFile || !readsSingleFiles(importer))) {
    const mains = mainFile ? findNamed(entries, importer) : [];
    // The importer would read one of them, and nobody would miss the others.
    if (mainFile?.isWhole && mains.length > 1) throw tellSeveral(mains.map(({ name }) => name));
    return { type: "directory", path: findCommonFolder(mains.map(({ path }) => dirname(path))) ?? wanted };
  }
  const paths = findNamed(entries, importer).map(({ path }) => path);
  const [path, ...others] = paths;
  if (path === undefined) throw new ZipExtractionError(`No file for "${plugin}" was found`);
  // Where records go by their files, a single one does so too: the next export may have more.
  if (supportsMultipleFiles && (others.length > 0 || supportsDirectory)) return { type: "files", paths };
  if (others.length === 0) return { type: "file", path };
  throw tellSeveral(paths.map((each) => basename(each)));
}

/** Which files and folders of an archive are called as an importer wants its exports. */
export function findNamed<Entry extends ArchiveEntry>(
  entries: readonly Entry[],
  {
    supportedTypes,
    supportsDirectory,
    guide: { mainFile },
  }: Pick<ImporterDescriptor, "supportedTypes" | "supportsDirectory" | "guide">,
): readonly Entry[] {
  if (!supportsDirectory || !mainFile) {
    return entries.filter(({ name, isDirectory }) => !isDirectory && isOfType(name, supportedTypes));
  }
  const { pattern, folderOf } = mainFile;
  const isKnownBy = (entry: ArchiveEntry) =>
    folderOf
      ? entry.isDirectory && entries.some((each) => folderOf.test(each.name) && liesBelow(each, entry))
      : !entry.isDirectory;
  return entries.filter((entry) => pattern.test(entry.name) && isKnownBy(entry));
}

async function listEntries(folder: string, wanted: string): Promise<readonly ArchiveEntry[]> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true });
  return entries
    .map((entry) => ({
      path: join(entry.parentPath, entry.name),
      name: entry.name,
      isDirectory: entry.isDirectory(),
    }))
    .filter(({ path }) => isInside(wanted, path));
}

const tellSeveral = (names: readonly string[]): ZipExtractionError =>
  new ZipExtractionError(
    `It holds several exports, which can only be imported one by one: ${names.join(", ")}`,
  );

const liesBelow = ({ path }: ArchiveEntry, folder: ArchiveEntry): boolean =>
  path.startsWith(`${folder.path}${sep}`);

/** Where the parts lie in which Claude hands out an export. */
function findFolderOfParts(entries: readonly ArchiveEntry[]): string | undefined {
  const parts = entries
    .filter(({ name }) => /^(?:conversations\.json|projects(?:\.json)?)$/.test(name))
    .map(({ path }) => dirname(path))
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
