import { constants } from "node:fs";
import { copyFile, mkdir } from "node:fs/promises";
import { dirname, join } from "node:path";
import { hasErrorCode } from "../../libs/has-error-code.ts";

/** Where a file lies that an import has stored in its datastore. */
export type FindStoredFile = (datastoreGuid: string, filename: string) => Promise<string | undefined>;

/** Puts the pictures and files to which a saved document links beside it. Gives how many are missing. */
export async function copyStoredFiles(
  documentPath: string,
  { datastoreGuid, storedFiles }: { readonly datastoreGuid: string; readonly storedFiles: readonly string[] },
  findStoredFile: FindStoredFile,
): Promise<number> {
  if (storedFiles.length === 0) return 0;
  const folder = join(dirname(documentPath), "resources");
  await mkdir(folder, { recursive: true });
  let missing = 0;
  for (const filename of storedFiles) {
    const source = await findStoredFile(datastoreGuid, filename);
    if (source) await copyNew(source, join(folder, filename));
    else missing += 1;
  }
  return missing;
}

/** A name says what is in the file, so one that is there already is the same. */
async function copyNew(source: string, target: string): Promise<void> {
  try {
    await copyFile(source, target, constants.COPYFILE_EXCL);
  } catch (error) {
    if (!hasErrorCode(error, "EEXIST")) throw error;
  }
}
