import { constants, inflateSync } from "node:zlib";
import { hasErrorCode } from "../../../../libs/has-error-code.ts";
import { MAX_UNPACKED_BYTES, UnpackedSizeError } from "./max-unpacked-bytes.ts";

const STREAM = "stream";
const LONGEST_DESCRIPTION = 4096;
/** With the usual smaller ones, large streams take many times as long. */
const CHUNK_BYTES = 64 * 1024;

/** The reader of documents has no limit of its own and would fill the memory. Pictures don't count: it leaves them packed. */
export function refuseEndlessPdf(bytes: Uint8Array): void {
  const pdf = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  let remaining = MAX_UNPACKED_BYTES;
  for (let at = pdf.indexOf(STREAM); at !== -1; at = pdf.indexOf(STREAM, at + STREAM.length)) {
    if (isPackedText(describeStream(pdf, at))) remaining -= measure(pdf, at + STREAM.length, remaining + 1);
    if (remaining < 0) throw new UnpackedSizeError();
  }
}

/** What the document says of a stream stands before it. */
function describeStream(pdf: Buffer, at: number): string {
  const before = pdf.toString("latin1", Math.max(0, at - LONGEST_DESCRIPTION), at);
  return before.slice(before.lastIndexOf("obj"));
}

function isPackedText(description: string): boolean {
  return /\/(?:FlateDecode|Fl)\b/.test(description) && !/\/Subtype\s*\/Image\b/.test(description);
}

function measure(pdf: Buffer, end: number, limit: number): number {
  const lineBreak = pdf.toString("latin1", end, end + 2).startsWith("\r\n") ? 2 : 1;
  try {
    const packed = pdf.subarray(end + lineBreak);
    const options = { maxOutputLength: limit, chunkSize: CHUNK_BYTES, finishFlush: constants.Z_SYNC_FLUSH };
    return inflateSync(packed, options).length;
  } catch (error) {
    if (hasErrorCode(error, "ERR_BUFFER_TOO_LARGE")) throw new UnpackedSizeError();
    // The document is protected or damaged here.
    return 0;
  }
}
