import { open } from "node:fs/promises";

const MARK = "SQLite format 3\0";
const HEADER_BYTES = 100;
const LARGEST_PAGE_BYTES = 65_536;

/**
 * Whether the last page is there only in part. SQLite takes the rest of it for zeros and says nothing, while it does notice
 * that whole pages are missing. These may also stand in the log beside the database.
 */
export async function isCutOff(path: string): Promise<boolean> {
  const file = await open(path);
  try {
    const header = Buffer.alloc(HEADER_BYTES);
    await file.read(header, 0, HEADER_BYTES, 0);
    if (header.toString("latin1", 0, MARK.length) !== MARK) return false;
    const { size } = await file.stat();
    const storedPageBytes = header.readUInt16BE(16);
    const pageBytes = storedPageBytes === 1 ? LARGEST_PAGE_BYTES : storedPageBytes;
    const pageCount = header.readUInt32BE(28);
    return size < pageCount * pageBytes && size % pageBytes > 0;
  } finally {
    await file.close();
  }
}
