import type { DiffPage, DiffPageRequest } from "./diff-page.ts";
import { locateDiffCsv } from "./locate-diff-csv.ts";
import { PackageCsv } from "./package-csv.ts";

const DEFAULT_PAGE_ROWS = 1000;

interface OpenDiff {
  readonly path: string;
  readonly csv: PackageCsv;
  nextPageOffset: number;
}

/** Gives the pages of an event's changes one after the other. Each file is opened and read once, however large it is. */
export class DiffStream {
  #open: OpenDiff | undefined;

  readonly readPage = async (request: DiffPageRequest): Promise<DiffPage> => {
    const { datastoreDir, eventSequence, pageOffset = 0, pageSize = DEFAULT_PAGE_ROWS } = request;
    const located = await locateDiffCsv(datastoreDir, eventSequence);
    if (!located.found) return located;
    const diff = await this.#continue(located.path, pageOffset);
    const rows = await diff.csv.take(pageSize);
    diff.nextPageOffset += rows.length;
    const { isInitialFallback } = located;
    const { nextPageOffset } = diff;
    return { found: true, isInitialFallback, rows, hasMore: rows.length === pageSize, nextPageOffset };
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
