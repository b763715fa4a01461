import { toMarkdownTarget } from "./escape-markdown.ts";
import { escapeAttribute } from "./escape-xml.ts";
import type { ExportedTarget } from "./link-target.ts";

const ESCAPES: Readonly<Record<string, string>> = { "(": "%28", ")": "%29" };

/** In an address, these signs would begin something else. */
export const escapePath = (path: string): string => path.replace(/[%#]/g, encodeURIComponent);

/** For the places where a blank or a bracket would end the address. */
export const encodePath = (path: string): string =>
  path.replace(/[%#\s()<>]/g, (sign) => ESCAPES[sign] ?? encodeURIComponent(sign));

/** Stands in a note for the MD5 sum of a stored file, which is as long. */
export const toProvisionalHash = (storedName: string): string => storedName.slice(0, 32).toLowerCase();

/** Where a document or a file lies, as texts of a format tell it. `place` is one within the document: "#may". */
export function writeTarget({ path, ...target }: ExportedTarget, targetFormat: string, place = ""): string {
  switch (targetFormat) {
    case "html":
      return escapeAttribute(escapePath(path) + place);
    case "enex":
      return target.kind === "file" ? toProvisionalHash(target.storedName) : "";
    case "markdown":
      return toMarkdownTarget(escapePath(path) + place);
    default:
      return encodePath(path) + place;
  }
}
