import { readableNameOf } from "../../../features/import-v2/shared/source-files/file-matches.ts";
import { safeFileName } from "../packaging/safe-file-name.ts";
import { documentFileName } from "./document-file-name.ts";
import type { TitledRow } from "./document-title.ts";

const EXTENSION = ".md";
const NOTE = /\.(?:md|markdown)$/i;

/**
 * Notes link to each other by their places in a folder, so each one goes back to its own. Of those that were chosen one by
 * one, the vault has told some apart by names that nobody knows.
 */
export function generateNotePath(root: TitledRow, position: number): string {
  const folders = root.source_uid.split("/");
  const name = folders.pop()!;
  const isMarked = folders.length === 0 && readableNameOf(name) !== name;
  const filename = NOTE.test(name) && !isMarked && safeFileName(name.replace(NOTE, ""), EXTENSION);
  if (!filename) return documentFileName(root, position, { extension: EXTENSION });
  return [...folders.map((folder) => safeFileName(folder)).filter(Boolean), filename].join("/");
}
