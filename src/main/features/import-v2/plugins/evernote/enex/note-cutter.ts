const NOTE_TAG = "<note>";
/** A note begins with its title. In the body of another note such a tag can't stand: there it is escaped. */
const NOTE_BEGINNING = /^<note>\s*<title[\s/>]/;
const BEGINNING_BYTES = 128;

/** Cuts an export before each note, however damaged the place before it is. */
export class NoteCutter {
  #held: Buffer = Buffer.alloc(0);

  *cut(chunk: Buffer): Generator<Buffer> {
    const bytes = Buffer.concat([this.#held, chunk]);
    // Whether a note begins shows only in what follows.
    const end = Math.max(0, bytes.length - BEGINNING_BYTES);
    yield* cutBeforeNotes(bytes, end);
    this.#held = bytes.subarray(end);
  }

  *end(): Generator<Buffer> {
    yield* cutBeforeNotes(this.#held, this.#held.length);
  }
}

export function beginsNote(bytes: Buffer): boolean {
  return NOTE_BEGINNING.test(bytes.toString("latin1", 0, BEGINNING_BYTES));
}

function* cutBeforeNotes(bytes: Buffer, end: number): Generator<Buffer> {
  let start = 0;
  for (let next = findNote(bytes, 1); next < end; next = findNote(bytes, next + 1)) {
    yield bytes.subarray(start, next);
    start = next;
  }
  if (start < end) yield bytes.subarray(start, end);
}

/** The end of the bytes when there is none. */
function findNote(bytes: Buffer, from: number): number {
  for (let at = bytes.indexOf(NOTE_TAG, from); at !== -1; at = bytes.indexOf(NOTE_TAG, at + 1)) {
    if (beginsNote(bytes.subarray(at))) return at;
  }
  return bytes.length;
}
