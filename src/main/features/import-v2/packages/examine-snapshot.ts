import { createReadStream } from "node:fs";
import { join } from "node:path";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { hasErrorCode } from "../../../libs/has-error-code.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { eventPackageDir } from "./event-folders.ts";
import { BLOCKS_CSV_FILENAME } from "./event-package.ts";
import { readEventPackageMetadata } from "./history/read-event-package-metadata.ts";

export interface SnapshotExtent {
  /** Whether there are all the blocks of which the package tells. */
  readonly isWhole: boolean;
  readonly blockCount: number;
  /** How long the file is up to the end of its last block. What follows broke off. */
  readonly bytes: number;
}

const QUOTE = 0x22;
const LINE_END = 0x0a;
const READ_AT_ONCE_BYTES = 1024 * 1024;

const log = OTelLoggerFactory.getLogger("kestrune.import-v2.event-package");

/**
 * What the `blocks.csv` of an event still holds: a damaged drive or a half-synchronised folder can leave a part of it, which
 * would pass for all. Nothing where it is missing or empty. Reads the whole file.
 */
export async function examineSnapshot(
  eventFolder: string,
  csvPath = join(eventFolder, BLOCKS_CSV_FILENAME),
): Promise<SnapshotExtent | undefined> {
  const { count, bytes, readBytes, isReadable } = await measureRecords(csvPath);
  if (readBytes === 0) return undefined;
  const described = await readEventPackageMetadata(eventFolder);
  const told = (described.found && described.metadata.stats?.totalBlocks) || 0;
  // The first record names the columns.
  const blockCount = Math.max(0, count - 1);
  return { isWhole: isReadable && blockCount >= told, blockCount, bytes };
}

export async function hasWholeSnapshot(datastoreDir: string, eventSequence: number): Promise<boolean> {
  return (await examineSnapshot(eventPackageDir(datastoreDir, eventSequence)))?.isWhole === true;
}

/** By the ends of its lines, but for those within quotes. */
async function measureRecords(path: string) {
  let isQuoted = false;
  let count = 0;
  let bytes = 0;
  let readBytes = 0;
  try {
    for await (const chunk of createReadStream(path, { highWaterMark: READ_AT_ONCE_BYTES })) {
      const piece = chunk as Buffer;
      for (let index = 0; index < piece.length; index += 1) {
        const byte = piece[index];
        if (byte === QUOTE) isQuoted = !isQuoted;
        if (byte !== LINE_END || isQuoted) continue;
        const end = readBytes + index + 1;
        if (end - bytes > 1) count += 1;
        bytes = end;
      }
      readBytes += piece.length;
    }
    return { count, bytes, readBytes, isReadable: true };
  } catch (error) {
    if (!hasErrorCode(error, "ENOENT", "ENOTDIR")) {
      log.warn("The blocks of an event can't be read to their end", { path, error: messageOf(error) });
    }
    return { count, bytes, readBytes, isReadable: false };
  }
}
