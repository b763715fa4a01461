import { answerUnpacked, type Unpacked } from "../../../features/import-v2/archives/unpack-archive.ts";
import { extractZipToStaging } from "./extract-zip-to-staging.ts";
import { removeStaging } from "./staging-folder.ts";

export interface UnpackTask {
  readonly zipPath: string;
  readonly contentSha256: string;
  readonly stagingRoot: string;
  readonly plugin: string;
}

export async function unpackExport(task: UnpackTask): Promise<Unpacked> {
  const { zipPath, contentSha256, stagingRoot, plugin } = task;
  const unpacked = await answerUnpacked(zipPath, { plugin }, () =>
    extractZipToStaging(zipPath, contentSha256, stagingRoot),
  );
  if ("obstacle" in unpacked) await removeStaging(stagingRoot, contentSha256);
  return unpacked;
}
