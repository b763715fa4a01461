import { chunksOf } from "../../../../libs/chunks-of.ts";
import { RECOMMENDED_BATCH_SIZE } from "../../../../libs/pages.ts";
import type { TempDatabase } from "../../framework/temp-database.ts";
import type { Cancellation } from "./cancellation.ts";
import { type CanonicalColumns, digestBlock } from "./digest-block.ts";
import { RollingSnapshotHash, type StateHash } from "./rolling-snapshot-hash.ts";

const HASHED_AT_ONCE = 10_000;
const INSERTED_AT_ONCE = 100;

const CANONICAL_COLUMNS = "source_uid, content, ctime, mtime, structure_type, container, sequence, metadata";

export interface BlockDigest {
  readonly source_uid: string;
  readonly digest: string;
}

/**
 * Keeps a digest of each block in a temporary database's `new_state`. After a change only that of the changed blocks has
 * to be made anew before the whole is hashed again.
 */
export class BlockDigests {
  readonly #tempDb: TempDatabase;
  #bounds: readonly string[] | undefined;

  private constructor(tempDb: TempDatabase) {
    this.#tempDb = tempDb;
  }

  static async create(tempDb: TempDatabase, pageSize: number, signal?: Cancellation): Promise<BlockDigests> {
    const digests = new BlockDigests(tempDb);
    tempDb.run("CREATE TABLE block_digest (source_uid TEXT NOT NULL, digest TEXT NOT NULL)");
    for (let lastId = 0; ; ) {
      signal?.throwIfAborted();
      const page = tempDb.page<CanonicalColumns & { readonly id: number }>(
        `SELECT id, ${CANONICAL_COLUMNS} FROM new_state WHERE id > ? ORDER BY id LIMIT ?`,
        lastId,
        pageSize,
      );
      const last = page.at(-1);
      if (!last) break;
      lastId = last.id;
      digests.#insert(page);
    }
    tempDb.run("CREATE INDEX idx_block_digest ON block_digest (source_uid, digest)");
    return digests;
  }

  /** Follows a change of some blocks, and tells their digests before and after. */
  refresh(sourceUids: readonly string[]): {
    readonly before: readonly BlockDigest[];
    readonly after: readonly BlockDigest[];
  } {
    const uids = JSON.stringify(sourceUids);
    const isNamed = "source_uid IN (SELECT value FROM json_each(?))";
    const before = this.#tempDb.all<BlockDigest>(
      `SELECT source_uid, digest FROM block_digest WHERE ${isNamed}`,
      uids,
    );
    this.#tempDb.run(`DELETE FROM block_digest WHERE ${isNamed}`, uids);
    const changed = this.#tempDb.all<CanonicalColumns>(
      `SELECT ${CANONICAL_COLUMNS} FROM new_state WHERE ${isNamed}`,
      uids,
    );
    return { before, after: this.#insert(changed) };
  }

  /** Blocks that share a `source_uid` count in the order of their digests: nothing else tells them apart for good. */
  hash(): StateHash {
    const hash = new RollingSnapshotHash();
    this.#bounds ??= this.#findBounds();
    for (const [index, after] of this.#bounds.entries()) {
      const last = this.#bounds[index + 1];
      const { digests, count } = this.#tempDb.get<{ digests: Buffer | null; count: number }>(
        `SELECT CAST(group_concat(digest, '') AS BLOB) AS digests, COUNT(*) AS count FROM (
           SELECT digest FROM block_digest WHERE source_uid > ? ${last === undefined ? "" : "AND source_uid <= ?"}
           ORDER BY source_uid, digest
         )`,
        ...[after, last].filter((uid) => uid !== undefined),
      )!;
      if (digests) hash.add(digests, count);
    }
    return hash.finish();
  }

  /** Where to divide the blocks so that each part fits into memory. */
  #findBounds(): readonly string[] {
    const bounds = [""];
    while (true) {
      const next = this.#tempDb.get<{ source_uid: string }>(
        "SELECT source_uid FROM block_digest WHERE source_uid > ? ORDER BY source_uid LIMIT 1 OFFSET ?",
        bounds.at(-1),
        HASHED_AT_ONCE,
      );
      if (!next) return bounds;
      bounds.push(next.source_uid);
    }
  }

  #insert(blocks: readonly CanonicalColumns[]): readonly BlockDigest[] {
    const digests = blocks.map((block) => ({ source_uid: block.source_uid, digest: digestBlock(block) }));
    this.#tempDb.transactionSync(() => {
      // A statement for each row would take twice as long.
      for (const rows of chunksOf(digests, INSERTED_AT_ONCE)) {
        this.#tempDb.run(
          `INSERT INTO block_digest (source_uid, digest) VALUES ${rows.map(() => "(?, ?)").join(", ")}`,
          ...rows.flatMap(({ source_uid, digest }) => [source_uid, digest]),
        );
      }
    });
    return digests;
  }
}

/** Hashes the blocks in the `new_state` of a temporary database. */
export async function hashTempDbState(
  tempDb: TempDatabase,
  pageSize = RECOMMENDED_BATCH_SIZE,
): Promise<StateHash> {
  return (await BlockDigests.create(tempDb, pageSize)).hash();
}
