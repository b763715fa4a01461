import { decode, encodingExists } from "iconv-lite";
import { decodeText as decodeUnnamed } from "../../../../../../../../shared/decode-text.ts";

/** Those that go by other names than their numbers. */
const NAMES: Readonly<Record<number, string>> = {
  // US-ASCII says nothing of the bytes that need a code page.
  20127: "",
  10000: "macroman",
  38598: "iso-8859-8",
  50220: "iso-2022-jp",
  50221: "iso-2022-jp",
  50222: "iso-2022-jp",
  51932: "euc-jp",
  51936: "gbk",
  51949: "euc-kr",
  54936: "gb18030",
};

/** Reads a text in the code page that its source names. Without one, or with one that nobody knows, the bytes decide. */
export function decodeText(bytes: Uint8Array, codePage?: number): string {
  const name = codePage === undefined ? "" : (NAMES[codePage] ?? `cp${codePage}`);
  return name && encodingExists(name) ? decode(bytes, name) : decodeUnnamed(bytes);
}
