import { basename } from "node:path";
import type { PluginContext } from "../../framework/plugin-context.ts";
import { placeOf } from "../../shared/source-files/place-of.ts";
import { type TitledFile, titleFiles } from "../../shared/source-files/title-files.ts";
import { toPlainName } from "../../shared/to-plain-name.ts";

/** Evernote exports each notebook to a file of its name. */
const notebookOf = (fileName: string): string => fileName.replace(/(?: ?\(\d+\))?\.enex$/i, "");

/** What the notebooks of these exports are called. */
export function titleNotebooks(paths: readonly string[], { earlierSource, fsApi }: PluginContext): string[] {
  const earlier: readonly TitledFile[] = earlierSource?.files ?? [];
  const places = paths.map((path) => placeOf(path, fsApi));
  const files = places.map((path) => {
    const fileName = basename(path);
    if (!earlierSource?.isCopy) return { fileName, path, earlier: findEarlier(path, places, earlier) };
    const copied = earlier.find(({ name }) => name === fileName);
    return { fileName, path: copied?.path ?? path, earlier: copied };
  });
  return titleFiles(files, earlier, notebookOf);
}

/** A new export may lie anywhere, but only of a single notebook is it clear which one that is. */
function findEarlier(
  path: string,
  chosen: readonly string[],
  earlier: readonly TitledFile[],
): TitledFile | undefined {
  const isNamesake = (other = "") => toPlainName(basename(other)) === toPlainName(basename(path));
  const namesakes = earlier.filter((file) => isNamesake(file.path));
  const isOnly = namesakes.length === 1 && chosen.filter(isNamesake).length === 1;
  return namesakes.find((file) => file.path === path) ?? (isOnly ? namesakes[0] : undefined);
}
