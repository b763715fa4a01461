import { closeSync, fstatSync, openSync, readSync, writeFileSync } from "node:fs";
import { redactLog } from "../redaction/redact-log.ts";

export interface LogCopy {
  readonly source: string;
  readonly destination: string;
  /** Where the copy begins. */
  readonly startByte: number;
}

const LINE_FEED = 0x0a;

/** Copies a log without what must not leave the computer. It may still be written to. */
export function copyLog({ source, destination, startByte }: LogCopy): void {
  const bytes = readFrom(source, startByte);
  // The rest of a line that was cut could hold the rest of a token, which nothing would recognize.
  const firstLine = startByte > 0 ? bytes.indexOf(LINE_FEED) + 1 : 0;
  writeFileSync(destination, redactLog(bytes.toString("utf8", firstLine)), { mode: 0o600 });
}

function readFrom(path: string, startByte: number): Buffer {
  const file = openSync(path, "r");
  try {
    const bytes = Buffer.alloc(Math.max(0, fstatSync(file).size - startByte));
    return bytes.subarray(0, readSync(file, bytes, 0, bytes.length, startByte));
  } finally {
    closeSync(file);
  }
}
