/*
 * Runs decodeText on bytes in new and old encodings. The first table uses the computer's own
 * locale, the second puts another in its place, because the old encoding is chosen by it.
 */
import { expect, it, vi } from "vitest";
import { decodeText } from "./decode-text.ts";

/**
 * In Windows' encoding, ß“ is DF 93, which also reads as one UTF-8 letter. With ö, ü and …
 * damaged, one of four letters is readable, which is not more than half, so it isn't taken for
 * UTF-8.
 */
const OLD_NOTE = "Jörg Müller: Viel Spaß“…";

it.each([
  ["UTF-8", Buffer.from("\uFEFFGrüße 京都"), "Grüße 京都"],
  ["UTF-16", Buffer.from("\uFEFFGrüße", "utf16le"), "Grüße"],
  ["what was written before Unicode", Buffer.from("Grüße", "latin1"), "Grüße"],
  ["old letters that look like a new one", toWindows(OLD_NOTE), OLD_NOTE],
  ["one damaged character among others", Buffer.from([0x41, 0xff, ...Buffer.from("üß")]), "A\uFFFDüß"],
  ["characters that were lost before", Buffer.from("M\uFFFDller"), "M\uFFFDller"],
])("reads %s", (_what, bytes, text) => expect(decodeText(bytes)).toBe(text));

it.each([
  ["pl-PL", "a3f3649f", "Łódź"],
  ["ru-RU", "cff0e8e2e5f2", "Привет"],
  ["ja-JP", "8b9e9373", "京都"],
  ["ja-JP", "8b9e93738b", "京都\uFFFD"],
  ["zh-TW", "a578a55f", "台北"],
  // No Japanese text begins so.
  ["ja-JP", "fc20df", "ü ß"],
])("takes an old text for one in the language of the computer: %s", (locale, hex, text) => {
  // Read before the mock is in place, so that all but the locale stays real.
  const options = new Intl.DateTimeFormat().resolvedOptions();
  const resolvedOptions = vi.spyOn(Intl.DateTimeFormat.prototype, "resolvedOptions");
  resolvedOptions.mockReturnValue({ ...options, locale });
  expect(decodeText(Buffer.from(hex, "hex"))).toBe(text);
  resolvedOptions.mockRestore();
});

/**
 * Latin-1 has no “ or …, so their Windows bytes are put in first. Only the first of each is
 * replaced.
 */
function toWindows(text: string): Buffer {
  return Buffer.from(text.replace("“", "\x93").replace("…", "\x85"), "latin1");
}
