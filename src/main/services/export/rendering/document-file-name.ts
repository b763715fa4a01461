import { mimeTypeOfExtension } from "../../../features/import-v2/shared/known-file-types.ts";
import { safeFileName } from "../packaging/safe-file-name.ts";
import { documentTitle, type TitledRow } from "./document-title.ts";
import { firstCharacters } from "./first-characters.ts";

/** Paths are short on some systems, and folders come before the name. */
const LONGEST_NAME_CHARS = 100;
const FILE = /"entity":\{"type":"(?:File|Document|Archive)"/;
const EXTENSION = /.(\.([a-z\d]{1,8}))$/i;

/** After the title of the entry. A file has the new extension in place of its own. */
export function documentFileName(root: TitledRow, position: number, extension: string): string {
  const title = withoutExtension(documentTitle(root), root, extension).replace(/\s+/g, " ");
  const name = safeFileName(firstCharacters(title, LONGEST_NAME_CHARS), extension);
  return name || `block-${position}${extension}`;
}

function withoutExtension(title: string, { metadata }: TitledRow, extension: string): string {
  const [, written = "", own = ""] = EXTENSION.exec(title) ?? [];
  const isFile = FILE.test(metadata ?? "") && mimeTypeOfExtension(own.toLowerCase()) !== undefined;
  return isFile || written.toLowerCase() === extension ? title.slice(0, title.length - written.length) : title;
}
