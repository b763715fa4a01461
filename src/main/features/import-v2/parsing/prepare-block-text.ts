import { BLOCK_MARKER } from "./annotation-types.ts";

/** The text without its byte order mark, with line feeds only, and without what would pass for markers. */
export function prepareBlockText(text: string): string {
  return text
    .replace(/^\uFEFF/, "")
    .replace(/\r\n?/g, "\n")
    .replaceAll(BLOCK_MARKER, "");
}
