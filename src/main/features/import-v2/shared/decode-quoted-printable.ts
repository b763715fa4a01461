import { decodeText } from "../../../../../shared/decode-text.ts";

/** Some programs leave letters unencoded. They stay as they are. */
export function decodeQuotedPrintable(text: string, encoding: string): string {
  const decoded = text.replace(/[\0-\x7F]+/g, (ascii) => {
    const characters = ascii.replace(/=([0-9a-f]{2})/gi, (_, digits) =>
      String.fromCharCode(Number.parseInt(digits, 16)),
    );
    const bytes = Buffer.from(characters, "latin1");
    return encoding === "utf-8" ? decodeText(bytes) : new TextDecoder(encoding).decode(bytes);
  });
  return decoded.replaceAll("\r\n", "\n");
}

export function mapCharsetToEncoding(charset = "utf-8"): string {
  try {
    return new TextDecoder(charset.trim()).encoding;
  } catch {
    return "utf-8";
  }
}
