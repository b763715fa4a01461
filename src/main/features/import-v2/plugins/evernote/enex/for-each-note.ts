import type { EnexNote } from "./enex-note.ts";
import type { EnexNoteStream, StreamingParseResult } from "./streaming-enex-parser.ts";

/** Answers what the stream tells at its end, which a loop over it would lose. */
export async function forEachNote(
  stream: EnexNoteStream,
  take: (note: EnexNote) => Promise<void>,
): Promise<StreamingParseResult> {
  async function* keepResult(): AsyncGenerator<EnexNote, void> {
    result = yield* stream;
  }
  let result: StreamingParseResult | undefined;
  for await (const note of keepResult()) await take(note);
  return result!;
}
