import { mimeTypeOfExtension } from "../../../../shared/known-file-types.ts";
import { extractExtension } from "../../../../shared/vocabulary/extract-extension.ts";

export type MediaFamily =
  "image" | "video" | "audio" | "document" | "archive" | "spreadsheet" | "presentation" | "unknown";

const FAMILIES: readonly (readonly [MediaFamily, RegExp])[] = [
  ["image", /^image\//],
  ["video", /^video\//],
  ["audio", /^audio\//],
  ["document", /^(?:application\/pdf|text\/plain)$|msword|wordprocessingml|rtf|opendocument\.text/],
  ["archive", /^application\/(?:zip|vnd\.rar|x-7z-compressed|x-tar|gzip|x-bzip2)$/],
  [
    "spreadsheet",
    /^(?:application\/vnd\.(?:ms-excel|openxmlformats-officedocument\.spreadsheetml\.sheet|apple\.numbers)|text\/csv)$/,
  ],
  [
    "presentation",
    /^application\/vnd\.(?:ms-powerpoint|openxmlformats-officedocument\.presentationml\.presentation|apple\.keynote|oasis\.opendocument\.presentation)$/,
  ],
];

/** What kind of file a name stands for. */
export function determineMediaType(filename: string): MediaFamily {
  const mimeType = mimeTypeOfExtension(extractExtension(filename) ?? "") ?? "";
  return FAMILIES.find(([, pattern]) => pattern.test(mimeType))?.[0] ?? "unknown";
}
