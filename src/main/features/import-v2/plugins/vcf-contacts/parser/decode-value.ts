import { decodeQuotedPrintable, mapCharsetToEncoding } from "../../../shared/decode-quoted-printable.ts";
import { getFirstParamValue } from "./parse-content-line.ts";
import type { VcfContentLine, VcfDiagnostic } from "./vcf-records.ts";

/** The value as text, in which separators are still told from escaped characters. */
export function decodeValue(line: VcfContentLine, diagnostics: VcfDiagnostic[]): string {
  if (getFirstParamValue(line.params, "ENCODING")?.toUpperCase() !== "QUOTED-PRINTABLE") return line.valueRaw;
  const charset = mapCharsetToEncoding(getFirstParamValue(line.params, "CHARSET"));
  const text = decodeQuotedPrintable(line.valueRaw, charset);
  // The raw value stays among the lines of the card.
  if (text.includes("\uFFFD")) {
    diagnostics.push({
      code: "VCF_DECODE_FAILED",
      message: "Failed to decode QUOTED-PRINTABLE value; preserving raw",
      recoverable: true,
      lineNumber: line.lineNumber,
      rawLine: line.raw,
      details: { error: `Some of its bytes are not valid for ${charset}` },
    });
  }
  return text;
}

/** Cuts a list at its separators, leaving out what is empty. */
export function splitEscaped(text: string, separator: "," | ";"): string[] {
  return splitComponents(text, separator).filter(Boolean);
}

/** Cuts a value whose parts have their places. */
export function splitComponents(text: string, separator: "," | ";" = ";"): string[] {
  const pieces = [""];
  for (const [token] of text.matchAll(/\\?./gsu)) {
    if (token === separator) pieces.push("");
    else pieces[pieces.length - 1] += token;
  }
  return pieces.map((piece) => unescapeTextValue(piece).trim());
}

export function unescapeTextValue(text: string): string {
  return text.replace(/\\([nN\\,;:])/g, (_, character) => (/n/i.test(character) ? "\n" : character));
}
