import { deEncapsulateSync } from "rtf-stream-parser";
import { decodeText } from "../reading/decode-text.ts";

interface DeEncapsulated {
  readonly content: string;
  readonly format: "html" | "text";
}

const NO_OP_WARN = (): void => {};

/** Whether Outlook has wrapped an HTML or plain text into this RTF. */
export function hasRtfEncapsulationMarker(rtf: string): boolean {
  return /\\from(?:html|text)/i.test(rtf);
}

/** Takes the wrapped text out again, if it can be found. Each character of the RTF stands for one byte. */
export function deEncapsulateRtf(rtf: string): DeEncapsulated | undefined {
  if (!hasRtfEncapsulationMarker(rtf)) return undefined;
  try {
    const { text, mode } = deEncapsulateSync(Buffer.from(rtf, "latin1"), {
      decode: (bytes, encoding) => decodeText(bytes, Number(encoding.replace(/^cp/, "")) || undefined),
      warn: NO_OP_WARN,
      mode: "either",
      outputMode: "string",
      htmlFixContentType: true,
      outlookQuirksMode: true,
    });
    const content = String(text).replaceAll("\r\n", "\n");
    return content.trim() ? { content, format: mode } : undefined;
  } catch {
    return undefined;
  }
}
