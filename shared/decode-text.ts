/** Reads a text file as the program that wrote it meant it, be it an old one of Windows. */
export function decodeText(bytes: Uint8Array): string {
  const encoding = encodingOf(bytes);
  const text = new TextDecoder(encoding).decode(bytes);
  const isOld = encoding === "utf-8" && text.includes("\uFFFD") && !/[^\0-\x7F\uFFFD]/.test(text);
  return isOld ? new TextDecoder("windows-1252").decode(bytes) : text;
}

/** Some editors write UTF-16, and say so in the first bytes. */
export function encodingOf(bytes: Uint8Array): "utf-16le" | "utf-16be" | "utf-8" {
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return "utf-16le";
  return bytes[0] === 0xfe && bytes[1] === 0xff ? "utf-16be" : "utf-8";
}
