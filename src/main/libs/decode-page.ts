import sniffHtmlEncoding from "html-encoding-sniffer";
import { encodingOf } from "../../../shared/decode-text.ts";

/** Reads the page as browsers do. */
export function decodePage(bytes: Uint8Array, declaredCharset: string | undefined): string {
  const encoding = sniffHtmlEncoding(bytes, {
    ...(declaredCharset !== undefined && { transportLayerEncodingLabel: declaredCharset }),
    defaultEncoding: encodingOf(bytes),
  });
  return createDecoder(encoding).decode(bytes);
}

function createDecoder(encoding: string): TextDecoder {
  try {
    return new TextDecoder(encoding);
  } catch {
    // Some encodings exist only so that nothing is read in them.
    return new TextDecoder();
  }
}
