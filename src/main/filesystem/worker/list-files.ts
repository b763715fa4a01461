import { type Dirent, promises } from "node:fs";
import { join, sep } from "node:path";
import { globToRegex } from "../../libs/glob-to-regex.ts";

export interface FileListOptions {
  readonly recursive: boolean;
  readonly includePatterns: readonly string[];
  readonly excludePatterns: readonly string[];
}

export interface ListedFile {
  readonly relativePath: string;
  readonly isLink: boolean;
}

/**
 * The files below a folder, as paths relative to it. Hidden files and folders are left out, and links to
 * folders are not followed.
 */
export async function listFiles(
  root: string,
  { recursive, includePatterns, excludePatterns }: FileListOptions,
): Promise<ListedFile[]> {
  const included = includePatterns.map(globToRegex);
  const excluded = excludePatterns.map(globToRegex);
  const closedFolders = excludePatterns.flatMap((pattern) =>
    pattern.endsWith("/**") ? [globToRegex(pattern.slice(0, -"/**".length))] : [],
  );
  const files: ListedFile[] = [];

  const walk = async (folder: string, entries: readonly Dirent[]): Promise<void> => {
    for (const entry of entries) {
      if (entry.name.startsWith(".")) continue;
      const relativePath = join(folder, entry.name);
      const matches = (pattern: RegExp) => pattern.test(relativePath.replaceAll(sep, "/"));
      if (entry.isDirectory()) {
        if (recursive && !closedFolders.some(matches))
          await walk(relativePath, await readFolder(relativePath));
      } else if (!excluded.some(matches) && (included.length === 0 || included.some(matches))) {
        files.push({ relativePath, isLink: entry.isSymbolicLink() });
      }
    }
  };

  const readFolder = (folder: string) =>
    promises.readdir(join(root, folder), { withFileTypes: true }).catch((error): Dirent[] => {
      // One folder that can't be read must not keep the others from being imported.
      if (folder === "") throw error;
      console.warn(`[WorkerFsApi] Could not list: ${join(root, folder)}`, error);
      return [];
    });

  await walk("", await readFolder(""));
  return files;
}
