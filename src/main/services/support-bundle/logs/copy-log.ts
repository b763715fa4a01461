import { closeSync, fstatSync, openSync, readFileSync, readSync, writeFileSync } from "node:fs";
import { gunzipSync } from "node:zlib";
import { redactLog } from "../redaction/redact-log.ts";
import { type BundleLogFile, MAX_LOG_FILE_BYTES } from "./bundle-log-file.ts";

export interface LogCopy {
  /** May be packed, which its copy isn't. */
  readonly source: string;
  readonly destination: string;
}

interface LogEnd {
  readonly bytes: Buffer;
  /** Of the whole log. */
  readonly size: number;
}

const LINE_FEED = 0x0a;

/** Copies the end of a log without what must not leave the computer. It may still be written to. */
export function copyLog({
  source,
  destination,
}: LogCopy): Pick<BundleLogFile, "originalSizeBytes" | "wasTailed"> {
  const { bytes, size } = source.endsWith(".gz") ? unpackEnd(source) : readEnd(source);
  const wasTailed = size > MAX_LOG_FILE_BYTES;
  // The rest of a line that was cut could hold the rest of a token, which nothing would recognize.
  const firstLine = wasTailed ? bytes.indexOf(LINE_FEED) + 1 : 0;
  writeFileSync(destination, redactLog(bytes.toString("utf8", firstLine)), { mode: 0o600 });
  return { originalSizeBytes: size, wasTailed };
}

function unpackEnd(path: string): LogEnd {
  const log = gunzipSync(readFileSync(path));
  return { bytes: log.subarray(-MAX_LOG_FILE_BYTES), size: log.length };
}

function readEnd(path: string): LogEnd {
  const file = openSync(path, "r");
  try {
    const { size } = fstatSync(file);
    const bytes = Buffer.alloc(Math.min(size, MAX_LOG_FILE_BYTES));
    const read = readSync(file, bytes, 0, bytes.length, size - bytes.length);
    return { bytes: bytes.subarray(0, read), size };
  } finally {
    closeSync(file);
  }
}
