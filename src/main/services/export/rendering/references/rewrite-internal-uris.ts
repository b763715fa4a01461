import type { ExportTempDatabase } from "../../working-database/export-temp-database.ts";

const PAGE_URI = /kestrune:\/\/internal\/[^/\s]+\/root\/([^\]|)}"<>\r\n]+)/g;
const BLOCK_URI = /kestrune:\/\/internal\/[^/\s]+\/block\/([^\s\]|)}"<>]+)/g;

const REWRITE = `
  UPDATE block_references
  SET reference_content = readable_text(reference_content), transformed_content = readable_text(transformed_content)
  WHERE instr(reference_content, 'kestrune://') OR instr(transformed_content, 'kestrune://')`;

/** Addresses within the vault mean nothing outside. */
export function rewriteInternalUris({ raw }: ExportTempDatabase): void {
  raw.function("readable_text", { deterministic: true }, toReadableText);
  raw.prepare(REWRITE).run();
}

function toReadableText(text: unknown): unknown {
  if (typeof text !== "string") return text;
  return text
    .replace(PAGE_URI, (_uri, name: string) => decode(name))
    .replace(BLOCK_URI, (_uri, uid: string) => `block: ${decode(uid)}`);
}

function decode(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}
