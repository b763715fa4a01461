import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import { withReadableContent } from "../../../../database/vault/readable-content.ts";
import { TABLE_PART_CONDITION } from "../../../../database/vault/schema/vault-indexes.ts";

const FIND_PART = `SELECT container FROM block INDEXED BY idx_block_table_part
  WHERE _id = ? AND ${TABLE_PART_CONDITION}`;

const READ_TEXT = "SELECT _id, content FROM block WHERE _id = ?";
const READ_PARTS = "SELECT _id, content FROM block WHERE container = ? ORDER BY sequence, _id";

/**
 * Knows which rows and cells somebody has read before their turn comes: the text of a table holds theirs. Where it is cut,
 * its rows go on from there.
 */
export class ReadTables {
  readonly #db: QueryConnection;
  readonly #rootId: number;
  readonly #mostChars: number;
  readonly #areRead = new Map<number, boolean>();
  readonly #beyond = new Map<number, ReadonlySet<number>>();

  /** Reading begins with the root, and so much of each block is read. */
  constructor(db: QueryConnection, rootId: number, mostChars: number) {
    this.#db = db;
    this.#rootId = rootId;
    this.#mostChars = mostChars;
  }

  isRead(blockId: number): boolean {
    const known = this.#areRead.get(blockId);
    if (known !== undefined) return known;
    const isRead = this.#isReadAbove(blockId);
    this.#areRead.set(blockId, isRead);
    return isRead;
  }

  #isReadAbove(blockId: number): boolean {
    if (blockId === this.#rootId) return false;
    const container = this.#db.get<{ container: number | null }>(FIND_PART, blockId)?.container;
    if (container === undefined || container === null) return false;
    return this.isRead(container) || !this.#findBeyond(container).has(blockId);
  }

  /** The parts of a table or a row that lie behind what is read of its text, where a sign stands between each two. */
  #findBeyond(container: number): ReadonlySet<number> {
    const known = this.#beyond.get(container);
    if (known) return known;
    const beyond = new Set<number>();
    const parts = this.#db.raw.prepare<[number], { _id: number; content: string }>(READ_PARTS);
    // Rather is a row read twice than not at all.
    let end = this.#countSigns(container) - 1;
    for (const { _id, content } of parts.iterate(container)) {
      end += 1 + content.length;
      if (end > this.#mostChars) beyond.add(_id);
    }
    this.#beyond.set(container, beyond);
    return beyond;
  }

  /** What is crossed out or a link takes more room when it is read. */
  #countSigns(container: number): number {
    const text = this.#db.get<{ _id: number; content: string }>(READ_TEXT, container)!;
    const [read] = withReadableContent(this.#db.raw, [text]);
    return Math.max(0, read!.content.length - text.content.length);
  }
}
