import type { KnownBlock } from "../../pipeline/known-blocks.ts";
import { numberOfMessage } from "./uids.ts";

/** Where messages stand in their chat. Beside those that the vault keeps, each has the place that it had. */
export class MessagePlaces {
  readonly chatUid: string;
  readonly #known: readonly KnownBlock[];
  readonly #sequences: ReadonlyMap<string, number>;
  #passed = 0;
  #last: number;

  /** In their order. None where the export holds the whole chat. */
  constructor(chatUid: string, known: readonly KnownBlock[]) {
    this.chatUid = chatUid;
    this.#known = known;
    this.#sequences = new Map(known.map(({ uid, sequence }) => [uid, sequence]));
    this.#last = known.at(-1)?.sequence ?? -1;
  }

  /** Where a new message lies between two known ones, it shares the place of the first: of equal ones, the older leads. */
  next(uid: string, number: number): number {
    const sequence = this.#sequences.get(uid);
    if (sequence !== undefined) return sequence;
    while (this.#isPassed(number)) this.#passed += 1;
    const before = this.#known[this.#passed - 1];
    const after = this.#known[this.#passed];
    if (after) return before?.sequence ?? after.sequence - 1;
    this.#last += 1;
    return this.#last;
  }

  #isPassed(number: number): boolean {
    const next = this.#known[this.#passed];
    return next !== undefined && !(numberOfMessage(this.chatUid, next.uid) > number);
  }
}
