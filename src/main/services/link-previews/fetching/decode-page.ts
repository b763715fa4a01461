import { isUtf8 } from "node:buffer";
import sniffHtmlEncoding from "html-encoding-sniffer";

/** Reads the page as browsers do. */
export function decodePage(bytes: Uint8Array, declaredCharset: string | undefined): string {
  const encoding = sniffHtmlEncoding(bytes, {
    ...(declaredCharset !== undefined && { transportLayerEncodingLabel: declaredCharset }),
    defaultEncoding: isUtf8(bytes) ? "UTF-8" : "windows-1252",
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
