import { pipeline, type Readable } from "node:stream";
import { createGunzip } from "node:zlib";
import type { MboxMessage } from "./mbox-message.ts";
import { MboxReader, type MboxReaderOptions } from "./mbox-reader.ts";

export interface MboxStreamOptions extends MboxReaderOptions {
  /** The archive is compressed with gzip. */
  readonly gz?: boolean;
}

/** The messages of an archive, which is read only as fast as they are taken. */
export async function* mboxReaderGenerator(
  input: Readable,
  { gz = false, sourceRangeStatus = gz ? "ineligible-gzip" : "eligible", ...options }: MboxStreamOptions = {},
): AsyncGenerator<MboxMessage> {
  const reader = new MboxReader({ ...options, sourceRangeStatus });
  // Whatever fails also ends the reading of the output.
  const bytes: AsyncIterable<Buffer> = gz ? pipeline(input, createGunzip(), () => {}) : input;
  for await (const chunk of bytes) yield* reader.read(chunk);
  yield* reader.end();
}
