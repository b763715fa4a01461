/*
 * Reads the `dataTypes` record out of manifest.js. Undefined means that there is no such file; an
 * empty record means that it was there but gave nothing usable.
 */
import { isRecord, type PlainRecord, parseRecord } from "../../../../../../shared/values.ts";
import type { PluginContext } from "../../framework/plugin-context.ts";

/** What the manifest of an archive tells of its lists. Nothing without one. */
export async function readDataTypes(
  dataFolder: string,
  { fsApi, logger }: Pick<PluginContext, "fsApi" | "logger">,
): Promise<PlainRecord | undefined> {
  const path = fsApi.join(dataFolder, "manifest.js");
  if (!(await fsApi.exists(path))) return undefined;
  const text = await fsApi.readFile(path).catch(() => "");
  // The file is a script, so parsing starts at its first brace. Without one, `indexOf` gives -1,
  // and the maximum keeps `slice` from taking just the last character.
  const manifest = parseRecord(text.slice(Math.max(text.indexOf("{"), 0)));
  if (!manifest) logger.debug("Could not parse manifest.js");
  return isRecord(manifest?.dataTypes) ? manifest.dataTypes : {};
}
