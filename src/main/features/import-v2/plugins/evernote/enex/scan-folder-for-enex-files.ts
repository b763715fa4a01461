import type { PluginContext } from "../../../framework/plugin-context.ts";

/** The exports that lie in a folder itself, not below it. */
export async function scanFolderForEnexFiles(
  folder: string,
  fsApi: PluginContext["fsApi"],
): Promise<string[]> {
  const path = fsApi.toSystemPath(folder);
  if (!(await fsApi.exists(path))) throw new Error(`Folder does not exist: ${folder}`);
  if (!(await fsApi.stat(path)).isDirectory()) throw new Error(`Path is not a directory: ${folder}`);
  const names = await fsApi.readdir(path);
  return names
    .filter((name) => name.toLowerCase().endsWith(".enex"))
    .map((name) => fsApi.join(path, name))
    .sort();
}
