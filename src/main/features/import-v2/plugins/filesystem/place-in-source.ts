import { join } from "node:path";
import { isInside } from "../../../../filesystem/guards/is-inside.ts";
import type { PluginContext } from "../../framework/plugin-context.ts";
import { readTextsOfFile } from "../../shared/documents/inline/read-texts-of-file.ts";
import { placeFolder } from "../../shared/source-files/place-folder.ts";
import { placeOf } from "../../shared/source-files/place-of.ts";
import { classifyFile } from "./classification/classify-file.ts";
import { uidBelow } from "./nodes/filesystem-addresses.ts";
import { walk } from "./walk/walk.ts";

/** Where a chosen folder lies in the one that the source follows. */
export interface PlaceInSource {
  /** From the source's folder down, with "/" between the names. Empty for that itself. */
  readonly path: string;
  /** Whether it lies elsewhere on the computer. */
  readonly isForeign?: boolean;
  /** The source's own folder, if that lies in the chosen one: what is in it keeps its place. */
  readonly ownFolder?: string;
}

/** To be called before anything asks for the place of a chosen folder. */
export async function recogniseFolder(
  folder: string,
  sourceUid: string,
  context: PluginContext,
): Promise<void> {
  const readContent = async () => {
    const paths: string[] = [];
    const { cancellationToken } = context;
    const options = { hashSizeThresholdBytes: null, skipHeadBytes: true, followRootLink: true };
    for await (const { kind, relativePath } of walk(folder, { ...options, cancellationToken })) {
      if (kind === "file") paths.push(relativePath);
    }
    return {
      paths,
      nameEntries: (locate: (path: string) => string) =>
        paths.map((path) => uidBelow(sourceUid, locate(path))),
      readTexts: (path: string) =>
        readTextsOfFile(join(folder, path), classifyFile(path).blockifierKey, context),
    };
  };
  await context.earlierSource?.recognise(folder, readContent, context);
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
