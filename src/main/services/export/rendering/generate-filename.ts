import { safeFileName } from "../packaging/safe-file-name.ts";
import type { DocumentRow } from "../working-database/rows.ts";
import { firstCharacters } from "./first-characters.ts";
import { isKnownByTitle } from "./is-known-by-title.ts";

const LONGEST_TITLE_CHARS = 50;
const LONGEST_STEM_CHARS = 100;

/** After the name that the source gave the root or, where that is a mere number, after its text. */
export function generateFilename(
  root: Pick<DocumentRow, "source_uid" | "content" | "metadata">,
  position: number,
  extension: string,
): string {
  const { source_uid, content } = root;
  const name = isKnownByTitle(root)
    ? firstCharacters(content.split(/\r?\n/, 1)[0]!, LONGEST_TITLE_CHARS)
    : withoutExtension(source_uid, extension);
  return safeFileName(sanitize(name), extension) || `block-${position}${extension}`;
}

/** Notes are often known by the name of their file. */
function withoutExtension(name: string, extension: string): string {
  return name.toLowerCase().endsWith(extension) ? name.slice(0, -extension.length) : name;
}

function sanitize(name: string): string {
  const clean = name
    .replace(/[/\\?%*:|"<>]/g, "-")
    .replace(/\s+/g, "_")
    .replace(/-+/g, "-")
    .replace(/^-|-$/g, "");
  return firstCharacters(clean, LONGEST_STEM_CHARS);
}
