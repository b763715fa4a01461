import { toWords } from "../../../../../../shared/reading/to-words.ts";
import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import { withReadableContent } from "../../../../database/vault/readable-content.ts";
import { beginningToRead } from "../../../../libs/beginning-of.ts";

const FIND_CONTAINER = "SELECT container FROM block WHERE _id = ?";
/** For SQL. */
export const IS_QUOTE = `instr(block.metadata, '"blockType":"blockquote"')`;
const FIND_QUOTE = `SELECT 1 FROM block WHERE _id = ? AND ${IS_QUOTE}`;
const READ_TEXT = "SELECT _id, content FROM block WHERE _id = ?";
/** From top to bottom. */
const READ_PARTS = `
  WITH RECURSIVE part AS (
    SELECT _id, content, printf('%010d:%010d', sequence, _id) AS place FROM block WHERE container = ?
    UNION ALL
    SELECT block._id, block.content, printf('%s/%010d:%010d', place, sequence, block._id)
    FROM part JOIN block ON block.container = part._id)
  SELECT _id, content FROM part ORDER BY place`;

/**
 * Knows which paragraphs and lists of a quotation somebody has read before their turn comes: its text holds theirs. Where
 * it is cut, they go on from there.
 */
export class ReadQuotes {
  readonly #db: QueryConnection;
  readonly #rootId: number;
  readonly #mostChars: number;
  /** The innermost quotation that is or holds a block, or null. */
  readonly #quotes = new Map<number, number | null>();
  readonly #beyond = new Map<number, ReadonlySet<number>>();

  /** Reading begins with the root, and so much of each block is read. */
  constructor(db: QueryConnection, rootId: number, mostChars: number) {
    this.#db = db;
    this.#rootId = rootId;
    this.#mostChars = mostChars;
  }

  isRead(blockId: number): boolean {
    const quote = this.findQuoteAround(blockId);
    return quote !== null && (this.isRead(quote) || !this.#findBeyond(quote).has(blockId));
  }

  /** The innermost quotation that holds a block. */
  findQuoteAround(blockId: number): number | null {
    if (blockId === this.#rootId) return null;
    const container = this.#db.get<{ container: number | null }>(FIND_CONTAINER, blockId)?.container ?? null;
    return container === null ? null : this.#findQuote(container);
  }

  #findQuote(blockId: number): number | null {
    const known = this.#quotes.get(blockId);
    if (known !== undefined) return known;
    const quote = this.#isQuote(blockId) ? blockId : this.findQuoteAround(blockId);
    this.#quotes.set(blockId, quote);
    return quote;
  }

  #isQuote(blockId: number): boolean {
    return this.#db.get(FIND_QUOTE, blockId) !== undefined;
  }

  /** The parts whose words aren't all in what is read of the quotation. */
  #findBeyond(quote: number): ReadonlySet<number> {
    const known = this.#beyond.get(quote);
    if (known) return known;
    const text = this.#db.get<{ _id: number; content: string }>(READ_TEXT, quote)!;
    const [read] = withReadableContent(this.#db.raw, [text], { mostCharacters: this.#mostChars });
    const words = toWords(beginningToRead(read!.content, this.#mostChars));
    const beyond = new Set<number>();
    const parts = this.#db.raw.prepare<[number], { _id: number; content: string }>(READ_PARTS);
    let end = 0;
    for (const { _id, content } of parts.iterate(quote)) {
      const part = toWords(content);
      const start = words.indexOf(part, end);
      if (start < 0) beyond.add(_id);
      // What lies in it follows, and an inner quotation repeats that.
      else if (!this.#isQuote(_id)) end = start + part.length;
    }
    this.#beyond.set(quote, beyond);
    return beyond;
  }
}
