import { once } from "node:events";
import { createReadStream, createWriteStream } from "node:fs";
import { normalize } from "node:path";
import { text } from "node:stream/consumers";
import { finished } from "node:stream/promises";

export interface TextWriter {
  /** Resolves with true once more can be written. */
  write(text: string): Promise<true>;
  /** Resolves when everything lies in the file. */
  end(): Promise<void>;
}

export function readTextFileWithStream(path: string): Promise<string> {
  return text(createReadStream(normalize(path), "utf8"));
}

export async function writeFileWithStream(path: string, contents: string): Promise<void> {
  const writer = openTextWriter(path);
  await writer.write(contents);
  await writer.end();
}

export function openTextWriter(path: string): TextWriter {
  const stream = createWriteStream(path, "utf8");
  const end = finished(stream);
  // A failure is told to whoever writes or ends next.
  end.catch(() => {});
  return {
    async write(chunk) {
      if (stream.errored) throw stream.errored;
      if (!stream.write(chunk)) await Promise.race([once(stream, "drain"), end]);
      return true;
    },
    async end() {
      stream.end();
      await end;
    },
  };
}
