/*
 * Turns the source a person chose into the list of paths to import, or throws when that source
 * cannot be used. A multiple selection goes through as it was given, a folder is scanned for
 * exports, and a single file is first looked up on disk. A wrong extension never removes a file
 * that was picked by hand; it only leaves a warning in the log.
 */
import type { ImportSource } from "../../../../../../shared/imports/import-input.ts";
import type { PluginContext } from "../../framework/plugin-context.ts";
import { scanFolderForEnexFiles } from "./enex/scan-folder-for-enex-files.ts";

type Context = Pick<PluginContext, "fsApi" | "logger">;

/**
 * Ignores case, so "B.ENEX" counts as well.
 */
const isEnexFile = (path: string): boolean => path.toLowerCase().endsWith(".enex");

/** The exports that were chosen, in the order in which they are read. */
export async function findEnexFiles(source: ImportSource, context: Context): Promise<string[]> {
  switch (source.type) {
    case "files":
      return takeSelection(
        source.files.map(({ path }) => path),
        context,
      );
    case "directory":
      return findInFolder(source.path, context);
    case "file":
      return takeFile(source.path, context);
    default:
      throw new Error("Evernote plugin requires a file or directory source");
  }
}

/**
 * Neither filters nor looks at the disk: an empty selection comes back empty, whereas an empty
 * folder is an error.
 */
function takeSelection(paths: string[], { logger }: Context): string[] {
  const totalFiles = paths.length;
  logger.info("Plugin received multi-file source", { fileCount: totalFiles });
  for (const [index, path] of paths.entries()) {
    if (isEnexFile(path)) continue;
    // The log gives the position and not the path. Positions start at 1, so the second of three
    // files is 2 of 3.
    const details = { fileIndex: index + 1, totalFiles };
    logger.warn("Selected Evernote file does not have .enex extension", details);
  }
  logger.info(`Processing ${totalFiles} ENEX file(s) from multi-select`, { fileCount: totalFiles });
  return paths;
}

async function findInFolder(folder: string, { fsApi, logger }: Context): Promise<string[]> {
  logger.info("Scanning folder for ENEX files", { sourceType: "directory" });
  const paths = await scanFolderForEnexFiles(folder, fsApi);
  if (paths.length === 0) throw new Error("No ENEX files found in selected folder");
  logger.info(`Found ${paths.length} ENEX file(s) for batch import`, { fileCount: paths.length });
  return paths;
}

async function takeFile(path: string, { fsApi, logger }: Context): Promise<string[]> {
  // Asked before the stat, so that a missing path gets a message of its own.
  if (!(await fsApi.exists(path))) throw new Error("Selected Evernote source path does not exist");
  if ((await fsApi.stat(path)).isDirectory()) {
    throw new Error("Path is a directory, expected ENEX file. Use directory source for folder import.");
  }
  if (!isEnexFile(path)) logger.warn("File does not have .enex extension, proceeding anyway");
  return [path];
}
