import { isAscii } from "node:buffer";
import { readFileSync } from "node:fs";
import { decodeText, encodingOf } from "../../../../../../../shared/decode-text.ts";
import type { PluginContext } from "../../../framework/plugin-context.ts";

type FileReader = Pick<PluginContext["fsApi"], "createReadStream" | "validateReadable" | "toPhysicalPath">;

const PIECE_CHARS = 1_000_000;
const ASCII = new TextDecoder();

/** What is larger was printed by a program, and wouldn't fit into the memory together with its blocks. */
export const WHOLE_TEXT_BYTES = 4_000_000;

/** At once: to wait for each of thousands of small files would take longer than to read them. */
export function readWholeText(path: string, files: FileReader): string {
  files.validateReadable(path);
  return withUnixLines(decodeText(readFileSync(files.toPhysicalPath(path))));
}

/** Gives a huge text piece by piece. Each ends between two paragraphs, where there are some. */
export async function* readTextPieces(path: string, files: FileReader): AsyncGenerator<string> {
  let decoder: TextDecoder | undefined;
  let text = "";
  for await (const chunk of files.createReadStream(path) as AsyncIterable<Uint8Array>) {
    // ASCII looks the same in all encodings.
    if (!isAscii(chunk)) decoder ??= new TextDecoder(encodingOf(chunk));
    text += (decoder ?? ASCII).decode(chunk, { stream: true });
    while (text.length > PIECE_CHARS) {
      const end = findEnd(text);
      yield withUnixLines(text.slice(0, end));
      text = text.slice(end);
    }
  }
  yield withUnixLines(text + (decoder?.decode() ?? ""));
}

/** Programs that synchronise folders change the ends of lines, which must not change the notes. */
const withUnixLines = (text: string): string => text.replaceAll("\r\n", "\n");

function findEnd(text: string): number {
  for (const gap of ["\n\n", "\n"]) {
    const end = text.lastIndexOf(gap, PIECE_CHARS - gap.length) + gap.length;
    if (end > PIECE_CHARS / 2) return end;
  }
  // Never between the halves of a character.
  return /[\uD800-\uDBFF]/.test(text[PIECE_CHARS - 1]!) ? PIECE_CHARS - 1 : PIECE_CHARS;
}
