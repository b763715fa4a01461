import type { PluginContext } from "../../framework/plugin-context.ts";

/**
 * Of a second download, a browser marks the name: "projects-000 (1).zip". Four digits are a year, with which people name whole
 * exports.
 */
const PART = /^([a-z]+(?:_[a-z]+)*-\d{3})(?: ?\(\d+\))?(?:\.zip)?$/i;

/** "projects-000" for each copy of that part of a download, packed or not. Nothing for any other name. */
export const nameOfPart = (name: string): string | undefined => PART.exec(name)?.[1]?.toLowerCase();

/**
 * The export's own folder, and those of its parts. Older exports are one folder. Newer ones are downloaded in numbered parts,
 * each of which is a folder.
 */
export async function listPartFolders(
  folder: string,
  context: { readonly fsApi: Pick<PluginContext["fsApi"], "readdir" | "stat" | "join"> },
): Promise<readonly string[]> {
  const { fsApi } = context;
  const parts: string[] = [];
  for (const name of (await fsApi.readdir(folder)).filter(nameOfPart).sort()) {
    const path = fsApi.join(folder, name);
    if (!(await fsApi.stat(path)).isDirectory()) continue;
    parts.push(...(await listPartFolders(path, context)));
  }
  return [folder, ...parts];
}
