const HEADER_BYTES = 16;
const COMPRESSED = 0x75465a4c;
const UNCOMPRESSED = 0x414c454d;
const WINDOW_BYTES = 4096;
const MOST_REPEATED = 17;

/** With it, both sides fill their window before the first byte. */
const PRESET =
  "{\\rtf1\\ansi\\mac\\deff0\\deftab720{\\fonttbl;}{\\f0\\fnil \\froman \\fswiss \\fmodern \\fscript \\fdecor MS Sans " +
  "SerifSymbolArialTimes New RomanCourier{\\colortbl\\red0\\green0\\blue0\r\n\\par \\pard\\plain\\f0\\fs20\\b\\i\\u\\tab\\tx";

/** Unpacks the RTF of an Outlook item. Each character of the result stands for one byte. */
export function decompressRtf(bytes: Buffer): string {
  if (bytes.length < HEADER_BYTES) return "";
  const kind = bytes.readUInt32LE(8);
  const packed = bytes.subarray(HEADER_BYTES);
  if (kind !== COMPRESSED && kind !== UNCOMPRESSED) {
    throw new Error("The formatted text is packed in an unknown way");
  }
  const unpacked = kind === COMPRESSED ? unpack(packed, bytes.readUInt32LE(4)) : packed;
  return unpacked.toString("latin1").replace(/\0+$/, "").trim();
}

/**
 * A byte tells of each of the eight that follow whether it is a character or, with the next, repeats some of the window.
 */
function unpack(packed: Buffer, size: number): Buffer {
  const output = Buffer.alloc(Math.min(size, packed.length * MOST_REPEATED));
  const window = Buffer.alloc(WINDOW_BYTES);
  let windowEnd = window.write(PRESET, "latin1");
  let length = 0;
  const put = (byte: number) => {
    output[length++] = byte;
    window[windowEnd] = byte;
    windowEnd = (windowEnd + 1) % WINDOW_BYTES;
  };
  let position = 0;
  while (position < packed.length) {
    const flags = packed[position++]!;
    for (let bit = 0; bit < 8 && length < output.length && position < packed.length; bit++) {
      if ((flags & (1 << bit)) === 0) {
        put(packed[position++]!);
        continue;
      }
      const reference = (packed[position++]! << 8) | (packed[position++] ?? 0);
      const start = reference >> 4;
      if (start === windowEnd) return output.subarray(0, length);
      const end = start + (reference & 0xf) + 2;
      for (let from = start; from < end; from++) put(window[from % WINDOW_BYTES]!);
    }
  }
  return output.subarray(0, length);
}
