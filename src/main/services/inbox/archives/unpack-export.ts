import { basename } from "node:path";
import { hasErrorCode } from "../../../libs/has-error-code.ts";
import type { InboxSource } from "../pipeline/inbox-artifact.ts";
import { extractZipToStaging } from "./extract-zip-to-staging.ts";
import { locateExport } from "./locate-export.ts";
import { removeStaging } from "./staging-folder.ts";
import { ZipExtractionError } from "./zip-extraction-error.ts";

export interface UnpackTask {
  readonly zipPath: string;
  readonly contentSha256: string;
  readonly stagingRoot: string;
  readonly plugin: string;
}

/** A refusal is an answer: the kind of an error is lost on its way between threads. */
export type Unpacked =
  | { readonly source: InboxSource }
  | { readonly refusal: string }
  /** What may be different another time. */
  | { readonly obstacle: string };

export async function unpackExport(task: UnpackTask): Promise<Unpacked> {
  const { zipPath, contentSha256, stagingRoot, plugin } = task;
  try {
    return {
      source: await locateExport(await extractZipToStaging(zipPath, contentSha256, stagingRoot), plugin),
    };
  } catch (error) {
    if (error instanceof ZipExtractionError) return { refusal: error.message };
    if (hasErrorCode(error, "ENOSPC")) {
      await removeStaging(stagingRoot, contentSha256);
      return { obstacle: `There is too little free disk space to unpack "${basename(zipPath)}"` };
    }
    throw error;
  }
}
