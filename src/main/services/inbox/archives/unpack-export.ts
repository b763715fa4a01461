import { readAccount } from "../../../features/import-v2/accounts/read-account.ts";
import { answerUnpacked, type Unpacked } from "../../../features/import-v2/archives/unpack-archive.ts";
import { extractZipToStaging } from "./extract-zip-to-staging.ts";
import { removeStaging } from "./staging-folder.ts";

export interface UnpackTask {
  readonly zipPath: string;
  readonly contentSha256: string;
  readonly stagingRoot: string;
  readonly plugin: string;
}

/** With the name of the account whose export it is, if that can be told. */
export type UnpackedExport = Unpacked & { readonly account?: string };

export async function unpackExport(task: UnpackTask): Promise<UnpackedExport> {
  const { zipPath, contentSha256, stagingRoot, plugin } = task;
  const unpacked = await answerUnpacked(zipPath, { plugin }, () =>
    extractZipToStaging(zipPath, contentSha256, stagingRoot),
  );
  if ("obstacle" in unpacked) await removeStaging(stagingRoot, contentSha256);
  if (!("source" in unpacked)) return unpacked;
  // Of an unpacked folder with thousands of pictures, not every file is looked at.
  const account = await readAccount({ path: zipPath, kind: plugin });
  return account === null ? unpacked : { ...unpacked, account };
}
