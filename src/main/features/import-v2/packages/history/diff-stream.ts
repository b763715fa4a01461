import { join } from "node:path";
import { RECOMMENDED_BATCH_SIZE } from "../../../../libs/pages.ts";
import { pathExists } from "../../../../libs/path-exists.ts";
import { eventPackageDir } from "../event-folders.ts";
import { BLOCKS_DIFF_CSV_FILENAME } from "../event-package.ts";
import type { DiffPage, DiffPageRequest } from "./diff-page.ts";
import { PackageCsv } from "./package-csv.ts";

interface OpenDiff {
  readonly path: string;
  readonly csv: PackageCsv;
  nextPageOffset: number;
}

/**
 * Gives the pages of an event's changes one after the other. Each file is opened and read once, however large it is. The
 * oldest event that is left may have had a predecessor, so its changes are told like those of any other.
 */
export class DiffStream {
  #open: OpenDiff | undefined;

  readonly readPage = async (request: DiffPageRequest): Promise<DiffPage> => {
    const { datastoreDir, eventSequence, pageOffset = 0, pageSize = RECOMMENDED_BATCH_SIZE } = request;
    const folder = eventPackageDir(datastoreDir, eventSequence);
    const path = join(folder, BLOCKS_DIFF_CSV_FILENAME);
    if (!(await pathExists(path))) {
      return { found: false, reason: (await pathExists(folder)) ? "csv-missing" : "event-not-found" };
    }
    const diff = await this.#continue(path, pageOffset);
    const rows = await diff.csv.take(pageSize);
    diff.nextPageOffset += rows.length;
    const { nextPageOffset } = diff;
    const hasMore = rows.length === pageSize || diff.csv.hasReadAhead;
    return { found: true, isInitialFallback: false, rows, hasMore, nextPageOffset };
  };

  async close(): Promise<void> {
    await this.#open?.csv.close();
    this.#open = undefined;
  }

  async #continue(path: string, pageOffset: number): Promise<OpenDiff> {
    if (this.#open?.path === path && this.#open.nextPageOffset === pageOffset) return this.#open;
    await this.close();
    const csv = await PackageCsv.open(path);
    this.#open = { path, csv, nextPageOffset: pageOffset };
    await csv.skip(pageOffset);
    return this.#open;
  }
}
