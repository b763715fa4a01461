import { basename } from "node:path";
import type { ImportSource } from "../../../../../shared/imports/import-input.ts";

/** In the temporary folder of the import. What an archive holds lies there in a folder that is called like it. */
export const UNPACKED_FOLDER = "unpacked";

/** What an importer reads of an archive once that is unpacked. */
export type UnpackedSource =
  | { readonly type: "file" | "directory"; readonly path: string }
  /** Files of one archive that make one source together. */
  | { readonly type: "files"; readonly paths: readonly string[] };

export function toImportSource(source: UnpackedSource): ImportSource {
  switch (source.type) {
    case "directory":
      return { type: "directory", path: source.path };
    case "file":
      return { type: "file", ...describeFile(source.path) };
    case "files":
      return { type: "files", files: source.paths.map(describeFile) };
  }
}

const describeFile = (path: string) => ({ path, name: basename(path), size: 0, mimeType: "" });
