import { parse } from "node:path";
import { mimeTypeOfExtension } from "../../../features/import-v2/shared/known-file-types.ts";
import { firstCharacters } from "../rendering/first-characters.ts";
import type { StoredFile } from "../selection/stored-files.ts";
import { nameCopiedFile } from "./name-copied-file.ts";
import { safeFileName } from "./safe-file-name.ts";

type NamedFile = Pick<StoredFile, "name" | "filename" | "mime_type">;

/** Windows takes 260 for a whole path. */
const LONGEST_NAME_CHARS = 100;
/** Of files without a name, such as pictures that an assistant has drawn. */
const KINDS: Readonly<Record<string, string>> = { image: "Picture", video: "Video", audio: "Sound" };

/** What a file of the vault is called once it has left. */
export function nameStoredFile(file: NamedFile): string {
  const { name: storedName, filename, mime_type } = file;
  const [kind = ""] = typeOfStoredFile(file).split("/", 1);
  const usual = KINDS[kind] ?? "File";
  const { name, ext } = parse(
    nameCopiedFile(filename ?? "", storedName, mime_type) || nameCopiedFile(usual, storedName, mime_type),
  );
  return safeFileName(firstCharacters(name, LONGEST_NAME_CHARS), ext);
}

export const typeOfStoredFile = ({ name, mime_type }: NamedFile): string =>
  mime_type ?? mimeTypeOfExtension(parse(name).ext.slice(1).toLowerCase()) ?? "application/octet-stream";
