import type { PropertyChange } from "../../../features/import-v2/framework/property-change.ts";
import type { DiffRecord } from "../../../features/import-v2/packages/history/diff-page.ts";
import { PackageCsv } from "../../../features/import-v2/packages/history/package-csv.ts";
import { type LeftBehind, MovedEntries } from "../../../features/import-v2/pipeline/pairing/moved-entries.ts";

/** What is compared of a block, by the names of its columns. */
const COLUMNS = {
  source_uid: "sourceUid",
  ctime: "ctime",
  additional_dates: "additionalDates",
  content: "content",
  mtime: "mtime",
  structure_type: "structureType",
  container: "container",
  sequence: "sequence",
  is_boundary: "is_boundary",
  is_entry: "is_entry",
  metadata: "metadata",
} as const;

interface Index {
  /** Where each block stands as it was before, by its row in the vault. */
  readonly places: ReadonlyMap<string, number>;
  /** By the old ones. */
  readonly newNames: ReadonlyMap<string, string>;
  readonly moved: MovedEntries;
}

/** People look at one event after the other, page by page. */
let latest: { readonly fileVersion: string; readonly index: Index } | undefined;

/**
 * Packages can't tell that a block has other dates or another name. They say that it was removed and another one added,
 * both with the same row in the vault. By that this finds out what became of it.
 */
export class LastingBlocks {
  readonly #index: Index;
  readonly #earlier: PackageCsv;

  private constructor(index: Index, earlier: PackageCsv) {
    this.#index = index;
    this.#earlier = earlier;
  }

  /** `hasLeftBehind` tells whether the vault has an entry there. */
  static async find(
    path: string,
    fileVersion: string,
    hasLeftBehind: (place: LeftBehind) => boolean,
  ): Promise<LastingBlocks> {
    const csv = await PackageCsv.open(path);
    try {
      if (latest?.fileVersion !== fileVersion) {
        const index = await readIndex(csv);
        index.moved.findRenamedFolders(hasLeftBehind);
        latest = { fileVersion, index };
      }
      return new LastingBlocks(latest.index, csv);
    } catch (error) {
      await csv.close();
      throw error;
    }
  }

  /** Whether the block lives on in an added one, or is that one. */
  has({ block_primary_key: row = "" }: DiffRecord): boolean {
    return this.#index.places.has(row);
  }

  /** Of a block that had another one before. */
  nameNow(name = ""): string | undefined {
    return this.#index.newNames.get(name);
  }

  /** How an added block differs from what it was before. */
  async findChanges(record: DiffRecord): Promise<PropertyChange[]> {
    const before = await this.#readAt(this.#index.places.get(record.block_primary_key!)!);
    const container = this.nameNow(before.container) ?? before.container;
    const changes = Object.entries(COLUMNS).flatMap(([property, column]) => {
      const oldValue = column === "container" ? container : before[column];
      const newValue = record[column];
      return oldValue === newValue ? [] : { property, oldValue, newValue };
    });
    const { sourceUid: name = "" } = record;
    const move = record.container ? undefined : this.#index.moved.findChange(before.sourceUid ?? name, name);
    return move ? [...changes, move] : changes;
  }

  async [Symbol.asyncDispose](): Promise<void> {
    await this.#earlier.close();
  }

  /** Mostly they follow each other in the same order. */
  async #readAt(place: number): Promise<DiffRecord> {
    if (this.#earlier.position !== place) this.#earlier.seek(place);
    const [record = {}] = await this.#earlier.take(1);
    return record;
  }
}

/** Removed blocks stand behind all others. */
async function readIndex(csv: PackageCsv): Promise<Index> {
  const added = new Map<string, string>();
  const places = new Map<string, number>();
  const newNames = new Map<string, string>();
  const moved = new MovedEntries();
  for (;;) {
    const place = csv.position;
    const [record] = await csv.take(1);
    if (!record) return { places, newNames, moved };
    const { diff_type, block_primary_key: row = "", sourceUid = "", container } = record;
    if (row && diff_type === "added") added.set(row, sourceUid);
    const newName = diff_type === "deleted" ? added.get(row) : undefined;
    if (newName === undefined) continue;
    places.set(row, place);
    if (newName === sourceUid) continue;
    newNames.set(sourceUid, newName);
    if (!container) moved.add(sourceUid, newName);
  }
}
