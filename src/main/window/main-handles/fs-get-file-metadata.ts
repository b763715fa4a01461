/*
 * Answers a request for the metadata of one file or folder, and turns a failure into an answer
 * instead of a rejection. The requested path is tried first, then the white list in its order, and
 * the first entry that is a file or a directory is described. A path on which stat fails counts as
 * not there, so the search goes on to the next one.
 */
import { stat } from "node:fs/promises";
import { join } from "node:path";
import { z } from "zod";
import { type DirectoryTreeNode, describeNode } from "../files/read-directory-tree.ts";
import { readRequest } from "../handlers/read-request.ts";
import { mainHandlesLogger } from "./main-handles-logger.ts";

export type FileMetadataAnswer =
  | Omit<DirectoryTreeNode, "children">
  | { readonly success: false; readonly message: string; readonly error: unknown; readonly payload: null };

const MetadataSchema = z.object({
  path: z.string().min(1),
  humanReadable: z.boolean().default(false),
  whiteList: z.array(z.string()).default([]),
});
const SCOPE = { scope: "fsGetFileMetadata" };

/** Describes the file or folder at the path, else the first of the other paths at which there is one. */
export async function fsGetFileMetadata(payload: unknown): Promise<FileMetadataAnswer> {
  try {
    const { path, humanReadable, whiteList } = readRequest(MetadataSchema, payload);
    mainHandlesLogger.debug("Getting file metadata", { ...SCOPE, path, humanReadable, whiteList });
    // With HOME set to /home/ada, "/LibraryX" is looked up as /home/ada/LibraryX. The paths of the
    // white list are used as they are given.
    const conditionalRootPath = path.startsWith("/Library") ? join(process.env.HOME ?? "", path) : path;
    mainHandlesLogger.debug("Conditional root path", { ...SCOPE, conditionalRootPath });
    const found = await describeIfThere(conditionalRootPath, humanReadable);
    if (found) return found;
    for (const whiteListPath of whiteList) {
      mainHandlesLogger.debug("Checking whitelist path", { ...SCOPE, whiteListPath });
      const alternative = await describeIfThere(whiteListPath, humanReadable);
      if (alternative) return alternative;
    }
    const refusal = "No valid file or directory found in path or whitelist";
    mainHandlesLogger.error(refusal, SCOPE);
    throw new Error(refusal);
  } catch (error) {
    const message = "Failed to retrieve file metadata";
    mainHandlesLogger.error(message, { ...SCOPE, error });
    // An invalid request ends here too, because readRequest is called inside the try.
    return { success: false, message, error, payload: null };
  }
}

async function describeIfThere(path: string, humanReadable: boolean) {
  const status = await stat(path).catch(() => undefined);
  if (!status) return undefined;
  mainHandlesLogger.debug("File stats retrieved", SCOPE);
  // stat follows symbolic links, so a link is described by what it leads to. Sockets and devices
  // count as not found.
  return status.isFile() || status.isDirectory() ? describeNode(path, status, humanReadable) : undefined;
}
