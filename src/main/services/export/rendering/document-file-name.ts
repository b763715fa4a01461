import { mimeTypeOfExtension } from "../../../features/import-v2/shared/known-file-types.ts";
import { safeFileName } from "../packaging/safe-file-name.ts";
import { documentTitle, type TitledRow } from "./document-title.ts";
import { firstCharacters } from "./first-characters.ts";
import type { ProjectionRootMetadata } from "./projection/projection-metadata.ts";

const LONGEST_NAME_CHARS = 100;
const FILE = /"entity":\{"type":"(?:File|Document|Archive)"/;
const EXTENSION = /.(\.([a-z\d]{1,8}))$/i;

export interface FileNaming {
  /** With its dot. */
  readonly extension: string;
  /** In characters, with the extension. */
  readonly longestName?: number;
  readonly metadata?: ProjectionRootMetadata;
}

/** After the title of the entry. A file has the new extension in place of its own. */
export function documentFileName(
  root: TitledRow,
  position: number,
  { extension, longestName = Number.POSITIVE_INFINITY, metadata }: FileNaming,
): string {
  const title = withoutExtension(documentTitle(root, metadata), root, extension).replace(/\s+/g, " ");
  const longest = Math.min(LONGEST_NAME_CHARS, longestName - extension.length);
  return safeFileName(firstWords(title, longest), extension) || `block-${position}${extension}`;
}

function firstWords(text: string, count: number): string {
  const beginning = firstCharacters(text, count);
  const end = beginning.lastIndexOf(" ");
  return beginning.length < text.length && end > count / 2 ? beginning.slice(0, end) : beginning;
}

function withoutExtension(title: string, { metadata }: TitledRow, extension: string): string {
  const [, written = "", own = ""] = EXTENSION.exec(title) ?? [];
  const isKnown = mimeTypeOfExtension(own.toLowerCase()) !== undefined;
  const isFile = FILE.test(metadata ?? "") && (isKnown || metadata!.includes(`"extension":"${own}"`));
  return isFile || written.toLowerCase() === extension
    ? title.slice(0, title.length - written.length)
    : title;
}
