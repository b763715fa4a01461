import { closeSync, openSync, readSync } from "node:fs";

const NOTE_TAG = "<note>";
/** A note begins with its title. In the body of another note such a tag can't stand: there it is escaped. */
const NOTE_BEGINNING = /^<note>\s*<title[\s/>]/;
const BEGINNING_BYTES = 128;

export interface ExportPart {
  /** To be used at once: others take their place. */
  readonly bytes: Uint8Array;
  /** Whether a note must begin here, whatever comes before. */
  readonly beginsNote: boolean;
}

interface ExportChunk {
  readonly byteCount: number;
  readonly parts: Iterable<ExportPart>;
}

/** Reads an export in parts, and cuts it before each note, however damaged the place before that is. */
export function* readExportParts(path: string, chunkSize: number): Generator<ExportChunk> {
  const file = openSync(path, "r");
  const buffer = Buffer.allocUnsafe(BEGINNING_BYTES + chunkSize);
  let heldBytes = 0;
  try {
    for (let isEnd = false; !isEnd; ) {
      const byteCount = readSync(file, buffer, heldBytes, chunkSize, null);
      isEnd = byteCount === 0;
      const bytes = buffer.subarray(0, heldBytes + byteCount);
      // Whether a note begins shows only in what follows.
      const end = isEnd ? bytes.length : Math.max(0, bytes.length - BEGINNING_BYTES);
      yield { byteCount, parts: cutBeforeNotes(bytes, end) };
      buffer.copyWithin(0, end, bytes.length);
      heldBytes = bytes.length - end;
    }
  } finally {
    closeSync(file);
  }
}

function* cutBeforeNotes(bytes: Buffer, end: number): Generator<ExportPart> {
  for (let start = 0; start < end; ) {
    const next = Math.min(findNote(bytes, start + 1), end);
    // A plain array: the XML parser keeps a `slice` of some, which would be no copy of a buffer.
    const part = new Uint8Array(bytes.buffer, bytes.byteOffset + start, next - start);
    yield { bytes: part, beginsNote: beginsNote(bytes, start) };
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
