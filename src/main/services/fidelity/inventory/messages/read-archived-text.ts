const STRING_CLASS = Buffer.from("NSString");
/** Stands before the length of a text. */
const TEXT_MARK = 0x2b;
const LONG_LENGTHS: ReadonlyMap<number, number> = new Map([
  [0x81, 2],
  [0x82, 4],
]);

/** What a message says. Newer systems keep it only in this form. */
export function readArchivedText(archive: Buffer | null): string {
  const mark = archive?.indexOf(TEXT_MARK, archive.indexOf(STRING_CLASS) + STRING_CLASS.length) ?? -1;
  if (!archive?.includes(STRING_CLASS) || mark === -1 || mark + 1 >= archive.length) return "";
  const short = archive[mark + 1]!;
  const lengthBytes = LONG_LENGTHS.get(short) ?? 0;
  const start = mark + 2 + lengthBytes;
  if (start > archive.length) return "";
  const length = lengthBytes === 0 ? short : archive.readUIntLE(mark + 2, lengthBytes);
  return archive.toString("utf8", start, start + length);
}
