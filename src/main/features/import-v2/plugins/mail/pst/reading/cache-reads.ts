import type { PSTFile } from "pst-extractor";

type ReadFile = (buffer: Buffer, length: number, position: number) => number;

const PAGE_BYTES = 4096;
const MOST_PAGES = 4096;

/**
 * Has the reader keep what it read last: to find one thing, it asks the file for hundreds of numbers, each by itself. And
 * where a file was cut off, it would go on with zeros.
 */
export function cacheReads(archive: PSTFile): void {
  const reader = archive as unknown as { readSync: ReadFile };
  const readFile = reader.readSync.bind(archive);
  const pages = new Map<number, Buffer>();

  const pageAt = (number: number): Buffer => {
    const known = pages.get(number);
    if (known) return known;
    const page = Buffer.alloc(PAGE_BYTES);
    const length = readFile(page, PAGE_BYTES, number * PAGE_BYTES);
    if (pages.size >= MOST_PAGES) pages.delete(pages.keys().next().value!);
    pages.set(number, page.subarray(0, length));
    return page.subarray(0, length);
  };

  const readPages: ReadFile = (buffer, length, position) => {
    let read = 0;
    while (read < length) {
      const at = position + read;
      const start = at % PAGE_BYTES;
      const copied = pageAt((at - start) / PAGE_BYTES).copy(buffer, read, start, start + length - read);
      if (copied === 0) break;
      read += copied;
    }
    return read;
  };

  reader.readSync = (buffer, length, position) => {
    const read = (length < PAGE_BYTES ? readPages : readFile)(buffer, length, position);
    if (read < length) throw new Error("The archive was cut off");
    return read;
  };
}
