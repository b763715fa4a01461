import { createRequire } from "node:module";

// Hardly any text needs it, and the program that decodes them starts anew for each page of messages.
const loadDecoder = (): typeof import("node-typedstream") =>
  createRequire(import.meta.url)("node-typedstream");

const CLASS_NAME = Buffer.from("NSString");
/** Announces a text, whose length and UTF-8 bytes follow. */
const TEXT_MARK = Buffer.from([0x84, 0x01, 0x2b]);
/** How long the length itself is, when it doesn't fit into one byte. */
const TWO_BYTES = 0x81;
const FOUR_BYTES = 0x82;

/**
 * The text of an archived attributed string; nothing when it can't be read. The text is the first thing in it. Decoding
 * the whole archive takes a hundred times as long, so that is done only where the beginning looks different.
 */
export function readArchivedText(archive: Buffer): string | undefined {
  return readFirstText(archive) ?? decodeText(archive);
}

/** The text, if the archive begins in the usual way. Whatever the archive holds, this takes no time. */
export function readFirstText(archive: Buffer): string | undefined {
  const name = archive.indexOf(CLASS_NAME);
  const mark = name === -1 ? -1 : archive.indexOf(TEXT_MARK, name);
  // Between the two there are only the class's version and its references.
  if (mark === -1 || mark - name > CLASS_NAME.length + 4) return undefined;
  const at = mark + TEXT_MARK.length;
  const head = archive[at];
  if (head === undefined || archive.length < at + 5) return undefined;
  const [length, start] =
    head === TWO_BYTES
      ? [archive.readUInt16LE(at + 1), at + 3]
      : head === FOUR_BYTES
        ? [archive.readUInt32LE(at + 1), at + 5]
        : [head, at + 1];
  if (head > FOUR_BYTES || start + length > archive.length) return undefined;
  return archive.toString("utf8", start, start + length);
}

function decodeText(archive: Buffer): string | undefined {
  const { Unarchiver, NSString } = loadDecoder();
  try {
    const [group] = Unarchiver.open(archive, Unarchiver.BinaryDecoding.none).decodeAll();
    const value: unknown = group?.values?.[0];
    return value instanceof NSString ? value.string : undefined;
  } catch {
    return undefined;
  }
}
