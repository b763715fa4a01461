import { join } from "node:path";
import { readAccount } from "../../../features/import-v2/accounts/read-account.ts";
import { type Unpacked, unpackArchive } from "../../../features/import-v2/archives/unpack-archive.ts";
import { removeStaging, stagingFolderOf } from "./staging-folder.ts";

export interface UnpackTask {
  readonly zipPath: string;
  /** The one file or folder of the archive that is wanted. */
  readonly member?: string | undefined;
  readonly contentSha256: string;
  readonly stagingRoot: string;
  readonly plugin: string;
}

/** With the name of the account whose export it is, if that can be told. */
export type UnpackedExport = Unpacked & { readonly account?: string };

/** Unpacks an archive into a folder of its own, in place of what is there. */
export async function unpackExport(task: UnpackTask): Promise<UnpackedExport> {
  const { zipPath, member, contentSha256, stagingRoot, plugin } = task;
  const folder = stagingFolderOf(stagingRoot, contentSha256);
  const unpacked = await unpackArchive({ zipPath, member, folder, plugin });
  if ("obstacle" in unpacked) await removeStaging(stagingRoot, contentSha256);
  if (!("source" in unpacked)) return unpacked;
  // Of an unpacked folder with thousands of pictures, not every file is looked at.
  const account = await readAccount({ path: join(zipPath, member ?? ""), kind: plugin });
  return account === null ? unpacked : { ...unpacked, account };
}
