import { isInside } from "../../../../filesystem/guards/is-inside.ts";
import type { PluginContext } from "../../framework/plugin-context.ts";
import { placeFolder } from "../../shared/source-files/place-folder.ts";
import { placeOf } from "../../shared/source-files/place-of.ts";
import { uidBelow } from "./nodes/filesystem-addresses.ts";

/** Where a chosen folder lies in the one that the source follows. */
export interface PlaceInSource {
  /** From the source's folder down, with "/" between the names. Empty for that itself. */
  readonly path: string;
  /** Whether it lies elsewhere on the computer. */
  readonly isForeign?: boolean;
  /** The source's own folder, if that lies in the chosen one: what is in it keeps its place. */
  readonly ownFolder?: string;
}

/** The paths of its files go from the chosen folder down. */
export function findPlaceInSource(
  folder: string,
  files: readonly string[],
  sourceUid: string,
  context: PluginContext,
): PlaceInSource {
  const uidsAt = (locateFile: (path: string) => string) =>
    files.map((path) => uidBelow(sourceUid, locateFile(path)));
  const { isOwn, locate } = placeFolder(folder, uidsAt, context);
  if (isOwn) return { path: "" };
  const top = locate("").path;
  const place = context.earlierSource?.place;
  return {
    path: top.replace(/\/$/, ""),
    isForeign: top.endsWith("/"),
    ...(place && isInside(placeOf(folder, context.fsApi), place) && { ownFolder: place }),
  };
}
