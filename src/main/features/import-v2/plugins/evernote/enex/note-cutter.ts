const NOTE_TAG = "<note>";
/** A note begins with its title. In the body of another note such a tag can't stand: there it is escaped. */
const NOTE_BEGINNING = /^<note>\s*<title[\s/>]/;
const BEGINNING_BYTES = 128;

export interface ExportPart {
  readonly bytes: Buffer;
  /** Whether a note must begin here, whatever comes before. */
  readonly beginsNote: boolean;
}

/** Cuts an export before each note, however damaged the place before it is. */
export class NoteCutter {
  #held: Buffer = Buffer.alloc(0);

  *cut(chunk: Buffer): Generator<ExportPart> {
    const bytes = Buffer.concat([this.#held, chunk]);
    // Whether a note begins shows only in what follows.
    const end = Math.max(0, bytes.length - BEGINNING_BYTES);
    yield* cutBeforeNotes(bytes, end);
    this.#held = bytes.subarray(end);
  }

  *end(): Generator<ExportPart> {
    yield* cutBeforeNotes(this.#held, this.#held.length);
  }
}

function* cutBeforeNotes(bytes: Buffer, end: number): Generator<ExportPart> {
  for (let start = 0; start < end; ) {
    const next = Math.min(findNote(bytes, start + 1), end);
    yield { bytes: bytes.subarray(start, next), beginsNote: beginsNote(bytes, start) };
    start = next;
  }
}

/** The end of the bytes when there is none. */
function findNote(bytes: Buffer, from: number): number {
  let at = bytes.indexOf(NOTE_TAG, from);
  while (at !== -1 && !beginsNote(bytes, at)) at = bytes.indexOf(NOTE_TAG, at + 1);
  return at === -1 ? bytes.length : at;
}

const beginsNote = (bytes: Buffer, at: number): boolean =>
  NOTE_BEGINNING.test(bytes.toString("latin1", at, at + BEGINNING_BYTES));
