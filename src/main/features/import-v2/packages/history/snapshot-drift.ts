import type { TempDatabase } from "../../framework/temp-database.ts";
import { csvRowToTempDbBlock } from "../../pipeline/rehydration/csv-row-to-temp-db-block.ts";
import type { CsvRecord } from "../../shared/csv.ts";
import type { BlockDigest } from "./block-digests.ts";
import type { Cancellation } from "./cancellation.ts";
import { anchorSnapshot, compareSnapshots, type Snapshot } from "./compare-snapshots.ts";
import { digestBlock } from "./digest-block.ts";

const NOTED_AT_ONCE = 10_000;

/**
 * Knows in which blocks a snapshot differs from a state in the same temporary database, while both go from event to event.
 * Each step costs no more than what changes with it.
 */
export class SnapshotDrift {
  readonly #tempDb: TempDatabase;
  /** Still to be noted, by how often the snapshot has a block more than the state. */
  readonly #surplus = new Map<string, number>();
  #snapshot: Snapshot | undefined;

  private constructor(tempDb: TempDatabase) {
    this.#tempDb = tempDb;
    tempDb.run(
      "CREATE TABLE snapshot_drift (digest TEXT PRIMARY KEY, surplus INTEGER NOT NULL) WITHOUT ROWID",
    );
  }

  /** Takes the snapshot from which the state was loaded, if it was. */
  static async create(
    tempDb: TempDatabase,
    csvPath: string | undefined,
    signal?: Cancellation,
  ): Promise<SnapshotDrift> {
    const drift = new SnapshotDrift(tempDb);
    if (csvPath) drift.#snapshot = await anchorSnapshot(csvPath, signal);
    else drift.#forgetSnapshot();
    return drift;
  }

  get isNone(): boolean {
    this.#note();
    this.#tempDb.run("DELETE FROM snapshot_drift WHERE surplus = 0");
    return this.#tempDb.get("SELECT 1 FROM snapshot_drift LIMIT 1") === undefined;
  }

  /** To be called with each change of the state. */
  follow({ before, after }: Record<"before" | "after", readonly BlockDigest[]>): void {
    this.#add(
      before.map(({ digest }) => digest),
      1,
    );
    this.#add(
      after.map(({ digest }) => digest),
      -1,
    );
  }

  async goTo(csvPath: string, signal?: Cancellation): Promise<void> {
    try {
      this.#snapshot = await compareSnapshots(
        this.#snapshot,
        csvPath,
        ({ newer, older }) => {
          this.#add(newer.map(digestRecord), -1);
          this.#add(older.map(digestRecord), 1);
        },
        signal,
      );
    } catch (error) {
      this.#forgetSnapshot();
      throw error;
    }
  }

  /** Then all blocks of the state are missing in it. */
  #forgetSnapshot(): void {
    this.#snapshot = undefined;
    this.#surplus.clear();
    this.#tempDb.run("DELETE FROM snapshot_drift");
    this.#tempDb.run("INSERT INTO snapshot_drift SELECT digest, -COUNT(*) FROM block_digest GROUP BY digest");
  }

  #add(digests: readonly string[], surplus: number): void {
    for (const digest of digests) this.#surplus.set(digest, (this.#surplus.get(digest) ?? 0) + surplus);
    if (this.#surplus.size > NOTED_AT_ONCE) this.#note();
  }

  #note(): void {
    this.#tempDb.transactionSync(() => {
      for (const [digest, surplus] of this.#surplus) {
        if (surplus === 0) continue;
        this.#tempDb.run(
          `INSERT INTO snapshot_drift VALUES (?, ?)
           ON CONFLICT DO UPDATE SET surplus = surplus + excluded.surplus`,
          digest,
          surplus,
        );
      }
    });
    this.#surplus.clear();
  }
}

function digestRecord(record: CsvRecord): string {
  return digestBlock(csvRowToTempDbBlock(record));
}
