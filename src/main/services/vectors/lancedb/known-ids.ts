import { statSync } from "node:fs";
import type { Table } from "@lancedb/lancedb";

/** A version of a table whose ids this thread knows, or can read at any time. */
interface KnownVersion {
  readonly table: string;
  readonly version: number;
  readonly ids: IdMarks | undefined;
}

/**
 * Of the table that this thread has last written to. Most of what is written is new, and asking a table about it takes the
 * longer the more it holds.
 */
let last: KnownVersion | undefined;

/** Whether nobody else has changed the table since this thread wrote to it. */
export async function isOwnVersion(table: Table, path: string): Promise<boolean> {
  return last?.version === (await table.version()) && last.table === identify(path);
}

/** Nothing as soon as anybody else has changed the table: two who write in turn would only read it for each other. */
export async function recallIds(table: Table, path: string): Promise<IdMarks | undefined> {
  const known = last;
  if (known?.version !== (await table.version()) || known.table !== identify(path)) return undefined;
  const ids = known.ids ?? (await readIds(table));
  last = { ...known, ids };
  return ids;
}

/** To be called after a write, before anybody else can change the table. `ids` are those that it had before. */
export async function rememberIds(
  table: Table,
  path: string,
  ids: IdMarks | undefined,
  written: readonly string[],
): Promise<void> {
  for (const id of written) ids?.add(id);
  last = { table: identify(path), version: await table.version(), ids: ids?.isCrowded ? undefined : ids };
}

/** A table that was deleted and made anew counts its versions anew. */
function identify(path: string): string {
  const { ino, birthtimeNs } = statSync(path, { bigint: true });
  return `${path} ${ino} ${birthtimeNs}`;
}

async function readIds(table: Table): Promise<IdMarks> {
  const ids = new IdMarks(await table.countRows());
  for await (const batch of table.query().select(["id"])) {
    for (const id of batch.getChildAt(0) ?? []) ids.add(id);
  }
  return ids;
}

const LEAST_PLACES = 2 ** 14;
const PLACES_PER_ID = 4;

/** Of each id 32 bits, at a place that follows from the others: two ids are hardly ever taken for one. */
export class IdMarks {
  readonly #marks: Uint32Array;
  #count = 0;

  constructor(expectedCount: number) {
    const places = Math.max(LEAST_PLACES, expectedCount * PLACES_PER_ID);
    this.#marks = new Uint32Array(2 ** Math.ceil(Math.log2(places)));
  }

  get isCrowded(): boolean {
    return this.#count > this.#marks.length / 2;
  }

  add(id: string): void {
    const { place, mark } = this.#find(id);
    if (this.#marks[place] === mark) return;
    this.#marks[place] = mark;
    this.#count += 1;
  }

  mayHave(id: string): boolean {
    const { place, mark } = this.#find(id);
    return this.#marks[place] === mark;
  }

  /** Where the id's mark is, or would be. */
  #find(id: string): { readonly place: number; readonly mark: number } {
    let one = 0x811c9dc5;
    let other = 0x9e3779b9;
    for (let index = 0; index < id.length; index += 1) {
      const code = id.charCodeAt(index);
      one = Math.imul(one ^ code, 0x01000193);
      other = Math.imul(other ^ code, 0x85ebca6b);
      other ^= other >>> 15;
    }
    // Zero is an empty place.
    const mark = other >>> 0 || 1;
    const last = this.#marks.length - 1;
    let place = (one ^ (one >>> 16)) & last;
    while (this.#marks[place] !== 0 && this.#marks[place] !== mark) place = (place + 1) & last;
    return { place, mark };
  }
}
