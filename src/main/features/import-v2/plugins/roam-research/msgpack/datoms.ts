import { Unpackr } from "msgpackr";
import {
  findList,
  findValueEnd,
  type MsgpackContainer,
  readSimpleValue,
  readSmallNumber,
} from "./msgpack-layout.ts";

/** Tells a datom; attributes by their place in the list of their names. */
export type DatomVisit = (entityId: number, attributeId: number, value: unknown, transaction: number) => void;

// Else even the times of blocks would be of a type that JSON doesn't know.
export const unpackr = new Unpackr({ useRecords: false, int64AsType: "number" });

const LIST_OF_FOUR = 0x94;

/** A graph's datoms. They are decoded when they are read: all of them at once may not fit into memory. */
export class Datoms {
  /** Datoms of one entity stand in a run. Whose each run is. */
  readonly runIds: number[] = [];
  /** Behind the last datom. */
  readonly end: number;
  readonly #bytes: Buffer;
  /** Each run ends where the next one starts. */
  readonly #runStarts: number[] = [];

  constructor(bytes: Buffer, { count, start }: MsgpackContainer) {
    this.#bytes = bytes;
    let at = start;
    let current: unknown;
    for (let index = 0; index < count; index += 1) {
      const id = this.#readId(this.#findItems(at));
      if (id !== current) {
        this.runIds.push(id);
        this.#runStarts.push(at);
        current = id;
      }
      at = this.#findDatomEnd(at);
    }
    this.#runStarts.push(at);
    this.end = at;
  }

  /** Reads the runs from one place up to another. */
  read(firstRun: number, endRun: number, visit: DatomVisit): void {
    let id: number;
    const readDatom = (attributeId: number, valueAt: number, transactionAt: number) =>
      visit(id, attributeId, this.decode(valueAt), this.#readId(transactionAt));
    for (let run = firstRun; run < endRun; run += 1) {
      id = this.runIds[run]!;
      this.visitValues(run, readDatom);
    }
  }

  /** Names the attributes of a run, and where their values stand: not all are worth decoding. */
  visitValues(
    run: number,
    visit: (attributeId: number, valueAt: number, transactionAt: number) => void,
  ): void {
    const bytes = this.#bytes;
    const end = this.#runStarts[run + 1]!;
    let at = this.#runStarts[run]!;
    while (at < end) {
      const attributeAt = findValueEnd(bytes, this.#findItems(at));
      const valueAt = findValueEnd(bytes, attributeAt);
      const transactionAt = findValueEnd(bytes, valueAt);
      visit(this.#readId(attributeAt), valueAt, transactionAt);
      at = findValueEnd(bytes, transactionAt);
    }
  }

  #findItems(datom: number): number {
    if (this.#bytes[datom] === LIST_OF_FOUR) return datom + 1;
    const list = findList(this.#bytes, datom);
    if (!list) throw new Error("Invalid msgpack structure: expected a datom");
    return list.start;
  }

  /** Passing over the four values one by one takes half the time of passing over any list. */
  #findDatomEnd(datom: number): number {
    if (this.#bytes[datom] !== LIST_OF_FOUR) return findValueEnd(this.#bytes, datom);
    let at = datom + 1;
    for (let item = 0; item < 4; item += 1) at = findValueEnd(this.#bytes, at);
    return at;
  }

  #readId(at: number): number {
    return readSmallNumber(this.#bytes, at) ?? (this.decode(at) as number);
  }

  decode(at: number): unknown {
    const end = findValueEnd(this.#bytes, at);
    // Handing each simple value to the library would take longer than reading it.
    return readSimpleValue(this.#bytes, at, end) ?? unpackr.unpack(this.#bytes.subarray(at, end));
  }
}
