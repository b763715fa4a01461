import { closeSync, openSync, readSync } from "node:fs";
import { CONTINUED_SECTION, SectionEnds } from "./section-ends.ts";

const NOTE_TAG = "<note>";
/** A note begins with its title. In the body of another note such a tag can't stand: there it is escaped. */
const NOTE_BEGINNING = /^<note>\s*<title[\s/>]/;
const LOOKAHEAD_BYTES = 128;
const SECTION_END = "]]>";
const CONTINUATION = new Uint8Array(Buffer.from(CONTINUED_SECTION));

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
  const buffer = Buffer.allocUnsafe(LOOKAHEAD_BYTES + SECTION_END.length + chunkSize);
  const sections = new SectionEnds();
  let heldBytes = 0;
  try {
    for (let isEnd = false; !isEnd; ) {
      const byteCount = readSync(file, buffer, heldBytes, chunkSize, null);
      isEnd = byteCount === 0;
      const bytes = buffer.subarray(0, heldBytes + byteCount);
      // Whether a note begins, or a section ends, shows only in what follows.
      const end = isEnd ? bytes.length : beforeSectionEnd(bytes, Math.max(0, bytes.length - LOOKAHEAD_BYTES));
      yield { byteCount, parts: cut(bytes, end, sections) };
      buffer.copyWithin(0, end, bytes.length);
      heldBytes = bytes.length - end;
    }
  } finally {
    closeSync(file);
  }
}

/** The given place, unless it lies within such an end. */
function beforeSectionEnd(bytes: Buffer, at: number): number {
  const start = Math.max(0, at - SECTION_END.length + 1);
  const found = bytes.subarray(start, at + SECTION_END.length - 1).indexOf(SECTION_END);
  return found === -1 ? at : start + found;
}

function* cut(bytes: Buffer, end: number, sections: SectionEnds): Generator<ExportPart> {
  let note = 0;
  let innerEnd = 0;
  for (let start = 0; start < end; ) {
    if (note <= start) note = findNote(bytes, start + 1);
    if (innerEnd <= start) innerEnd = sections.findInner(bytes, start, end);
    const next = Math.min(note, innerEnd, end);
    // A plain array: the XML parser keeps a `slice` of some, which would be no copy of a buffer.
    const part = new Uint8Array(bytes.buffer, bytes.byteOffset + start, next - start);
    yield { bytes: part, beginsNote: beginsNote(bytes, start) };
    if (next === innerEnd && next < end) yield { bytes: CONTINUATION, beginsNote: false };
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
  NOTE_BEGINNING.test(bytes.toString("latin1", at, at + LOOKAHEAD_BYTES));
