import { Unpackr } from "msgpackr";
import { findList, findValueEnd, type MsgpackContainer, readNumber } from "./msgpack-layout.ts";

/** Entity, attribute, value and transaction; attributes by their place in the list of their names. */
export type Datom = readonly [entityId: number, attributeId: number, value: unknown, transaction: number];

// Else even the times of blocks would be of a type that JSON doesn't know.
export const unpackr = new Unpackr({ useRecords: false, int64AsType: "number" });

/** Of each known attribute, whether its values are needed, or else its name; null when neither is. */
export type NeededAttributes = readonly (boolean | null)[];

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
      const id = this.#decode(this.#findItems(at));
      if (id !== current) {
        this.runIds.push(id as number);
        this.#runStarts.push(at);
        current = id;
      }
      at = findValueEnd(bytes, at);
    }
    this.#runStarts.push(at);
    this.end = at;
  }

  /** Reads the runs from one place up to another. */
  read(firstRun: number, endRun: number, visit: (datom: Datom) => void): void {
    const datoms = this.#bytes.subarray(this.#runStarts[firstRun], this.#runStarts[endRun]);
    if (datoms.length > 0) unpackr.unpackMultiple(datoms, visit);
  }

  /** Reads of a run only some attributes, and of these only some of the values: it is far less work. */
  readSome(run: number, attributes: NeededAttributes, visit: (datom: Datom) => void): void {
    const id = this.runIds[run]!;
    const end = this.#runStarts[run + 1]!;
    let at = this.#runStarts[run]!;
    while (at < end) {
      const attribute = findValueEnd(this.#bytes, this.#findItems(at));
      const value = findValueEnd(this.#bytes, attribute);
      const attributeId = this.#decode(attribute) as number;
      const needsValue = attributes[attributeId];
      if (needsValue !== null) visit([id, attributeId, needsValue ? this.#decode(value) : undefined, 0]);
      at = findValueEnd(this.#bytes, findValueEnd(this.#bytes, value));
    }
  }

  #findItems(datom: number): number {
    const list = findList(this.#bytes, datom);
    if (!list) throw new Error("Invalid msgpack structure: expected a datom");
    return list.start;
  }

  #decode(at: number): unknown {
    return (
      readNumber(this.#bytes, at) ?? unpackr.unpack(this.#bytes.subarray(at, findValueEnd(this.#bytes, at)))
    );
  }
}
