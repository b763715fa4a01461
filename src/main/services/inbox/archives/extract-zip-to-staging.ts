import { extractZip } from "../../../features/import-v2/archives/extract-zip.ts";
import { stagingFolderOf } from "./staging-folder.ts";

/** Unpacks an archive into a folder of its own, in place of what is there. */
export const extractZipToStaging = (
  zipPath: string,
  contentSha256: string,
  stagingRoot: string,
): Promise<string> => extractZip(zipPath, stagingFolderOf(stagingRoot, contentSha256));
