import { posix } from "node:path";
import { z } from "zod";
import { BROUGHT_BY_OTHERS } from "../../../../../../shared/imports/brought-by-others.ts";
import type { ImportInput } from "../../../../../../shared/imports/import-input.ts";
import type { PluginContext } from "../../framework/plugin-context.ts";
import { pathWithin } from "./place-of.ts";

const placesSchema = z.array(z.string()).catch([]);

/**
 * Patterns for the copy that an import keeps of its folder, which lack what other imports bring. A place from which this
 * one has read a file as well stays in: repairs read the copy.
 */
export function excludeBroughtByOthers(
  { pluginConfig }: Pick<ImportInput, "pluginConfig">,
  folder: string,
  readFiles: readonly string[],
  { fsApi }: Pick<PluginContext, "fsApi">,
): readonly string[] {
  const places = placesSchema.parse(pluginConfig?.[BROUGHT_BY_OTHERS]);
  if (places.length === 0) return [];
  const root = fsApi.toPhysicalPath(folder);
  const read = new Set<string>();
  for (const file of readFiles) {
    let path = pathWithin(root, fsApi.toPhysicalPath(file)).normalize();
    for (; path !== "." && !read.has(path); path = posix.dirname(path)) read.add(path);
  }
  return places.filter((place) => !read.has(place.normalize())).map((place) => `/${place}`);
}
