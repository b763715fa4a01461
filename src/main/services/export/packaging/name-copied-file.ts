import {
  extensionsOf,
  isGenericMimeType,
  mimeTypeOfExtension,
} from "../../../features/import-v2/shared/known-file-types.ts";
import { safeFileName } from "./safe-file-name.ts";

const ENDING = /\.([\w-]{1,10})$/;
/** Stored files have it where nobody knew a better one. */
const OF_ANY_FILE = ".bin";

/**
 * What a copy is called: as people know the file, with an ending that fits. `source` is the name under which it lies.
 * Empty when nothing usable is left.
 */
export function nameCopiedFile(name: string, source: string, mimeType?: string | null): string {
  const known = name.replace(/[\s.]+$/, "");
  const [written = "", own = ""] = ENDING.exec(known) ?? [];
  const ending = endingOf(source, mimeType);
  const fits =
    written.toLowerCase() === ending.toLowerCase() || mimeTypeOfExtension(own.toLowerCase()) !== undefined;
  return fits
    ? safeFileName(known.slice(0, known.length - written.length), written)
    : safeFileName(known, ending);
}

function endingOf(source: string, mimeType: string | null | undefined): string {
  const [ending = ""] = ENDING.exec(source) ?? [];
  if (ending !== "" && ending !== OF_ANY_FILE) return ending;
  const [extension] = mimeType && !isGenericMimeType(mimeType) ? extensionsOf(mimeType.toLowerCase()) : [];
  return extension ? `.${extension}` : "";
}
