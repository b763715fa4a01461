import type { MimeFile } from "./read-mime.ts";

const FILE = /^begin [0-7]{3,4} ([^\r\n]+)\r?\n((?:[!-`][ -`]*\r?\n)*?)[` ]?\r?\n?end[ \t]*\r?$\n?/gm;

export interface UuencodedFiles {
  readonly text: string;
  readonly files: readonly MimeFile[];
}

/** Takes the files out of a text into which an old mail program has written them. */
export function extractUuencodedFiles(text: string): UuencodedFiles {
  if (!text.includes("begin ")) return { text, files: [] };
  const files: MimeFile[] = [];
  const rest = text.replace(FILE, (_, filename: string, lines: string) => {
    const content = Buffer.concat(lines.split(/\r?\n/).map(decodeLine));
    files.push({ filename: filename.trim(), mimeType: "application/octet-stream", content });
    return "";
  });
  return { text: rest, files };
}

/** The first character tells how many bytes follow, of which four characters hold three. */
function decodeLine(line: string): Buffer {
  const length = valueAt(line, 0);
  const bytes = Buffer.alloc(Math.ceil(length / 3) * 3);
  for (let group = 0; group * 3 < length; group += 1) {
    const [a, b, c, d] = [1, 2, 3, 4].map((place) => valueAt(line, group * 4 + place));
    bytes.writeUIntBE(a! * 2 ** 18 + b! * 2 ** 12 + c! * 2 ** 6 + d!, group * 3, 3);
  }
  return bytes.subarray(0, length);
}

/** Spaces at the end of a line may have been lost. */
const valueAt = (line: string, place: number): number => (line.charCodeAt(place) - 32) & 63;
