import {
  closeSync,
  existsSync,
  openSync,
  readdirSync,
  readFileSync,
  renameSync,
  statSync,
  utimesSync,
  writeFileSync,
  writeSync,
} from "node:fs";
import { join } from "node:path";
import { gunzipSync, gzipSync } from "node:zlib";
import { messageOf } from "../../libs/message-of.ts";
import { isLogFileName } from "./log-file-name.ts";

const UUID = /[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}/g;
const BLANK = " ";

export interface StrikingTask {
  /** The folder of the logs. */
  readonly folder: string;
  /** Texts that hold the UUIDs of what is gone. */
  readonly ids: readonly string[];
}

/**
 * Leaves blanks in place of each line that tells of something that is gone, and answers what went wrong. Loggers may go on
 * writing meanwhile. It reads all logs, so it belongs in a thread.
 */
export function strikeLogLines({ folder, ids }: StrikingTask): string[] {
  const gone = new Set(ids.flatMap((id) => id.match(UUID) ?? []));
  const names = existsSync(folder) ? readdirSync(folder).filter(isLogFileName) : [];
  return names.flatMap((name) => {
    const path = join(folder, name);
    try {
      // By its age, a file is deleted one day.
      const { atime, mtime } = statSync(path);
      const isChanged = name.endsWith(".gz") ? strikePacked(path, gone) : strikeInPlace(path, gone);
      if (isChanged) utimesSync(path, atime, mtime);
      return [];
    } catch (error) {
      return `${name}: ${messageOf(error)}`;
    }
  });
}

function strikeInPlace(path: string, gone: ReadonlySet<string>): boolean {
  const lines = findLines(readFileSync(path), gone);
  if (lines.length === 0) return false;
  const file = openSync(path, "r+");
  try {
    for (const { start, end } of lines) writeSync(file, BLANK.repeat(end - start), start);
  } finally {
    closeSync(file);
  }
  return true;
}

function strikePacked(path: string, gone: ReadonlySet<string>): boolean {
  const log = gunzipSync(readFileSync(path));
  const lines = findLines(log, gone);
  if (lines.length === 0) return false;
  for (const { start, end } of lines) log.fill(BLANK, start, end);
  writeFileSync(`${path}.tmp`, gzipSync(log));
  renameSync(`${path}.tmp`, path);
  return true;
}

/** Where they begin and end in the file. */
function findLines(log: Buffer, gone: ReadonlySet<string>) {
  // Each character stands for a byte.
  const text = log.toString("latin1");
  const lines: { readonly start: number; readonly end: number }[] = [];
  for (const { 0: id, index } of text.matchAll(UUID)) {
    if (!gone.has(id) || index < (lines.at(-1)?.end ?? 0)) continue;
    const end = text.indexOf("\n", index);
    lines.push({ start: text.lastIndexOf("\n", index) + 1, end: end === -1 ? text.length : end });
  }
  return lines;
}
