import { stat } from "node:fs/promises";
import { join } from "node:path";
import { hasErrorCode } from "../../../../libs/has-error-code.ts";
import { eventPackageDir, listEventSequences } from "../event-folders.ts";
import { BLOCKS_CSV_FILENAME, BLOCKS_DIFF_CSV_FILENAME } from "../event-package.ts";
import { isCommittedEvent } from "../is-committed-event.ts";

const FILES_OF_FIRST_EVENT = [BLOCKS_CSV_FILENAME, BLOCKS_DIFF_CSV_FILENAME];

export type LocatedDiffCsv =
  | {
      readonly found: true;
      readonly path: string;
      readonly size: number;
      /** Changes with the file. */
      readonly fileVersion: string;
      readonly isInitialFallback: boolean;
    }
  | { readonly found: false; readonly reason: "event-not-found" | "csv-missing" };

/**
 * The file that tells what an event changed. The first event has nothing before it, so all of its blocks are told, by its
 * changes once its snapshot was cleared.
 */
export async function locateDiffCsv(datastoreDir: string, eventSequence: number): Promise<LocatedDiffCsv> {
  const folder = eventPackageDir(datastoreDir, eventSequence);
  if (!(await statIfThere(folder))?.isDirectory()) return { found: false, reason: "event-not-found" };
  const isInitialFallback = eventSequence === (await findFirstEvent(datastoreDir));
  for (const name of isInitialFallback ? FILES_OF_FIRST_EVENT : [BLOCKS_DIFF_CSV_FILENAME]) {
    const path = join(folder, name);
    const file = await statIfThere(path);
    if (!file?.isFile()) continue;
    const fileVersion = `${file.ino}:${file.size}:${file.mtimeMs}`;
    return { found: true, path, size: file.size, fileVersion, isInitialFallback };
  }
  return { found: false, reason: "csv-missing" };
}

async function findFirstEvent(datastoreDir: string): Promise<number | undefined> {
  for (const sequence of await listEventSequences(datastoreDir)) {
    if (await isCommittedEvent(datastoreDir, sequence)) return sequence;
  }
  return undefined;
}

async function statIfThere(path: string) {
  return stat(path).catch((error) => {
    if (hasErrorCode(error, "ENOENT", "ENOTDIR")) return undefined;
    throw error;
  });
}
