/*
 * Reads the body of a response into one array and fails as soon as it would exceed maxBytes. Bytes
 * are counted as the stream delivers them, so for a packed answer the unpacked size counts.
 */
import { LinkPreviewError } from "../policy/link-preview-error.ts";
import type { PreviewResponse } from "./preview-request.ts";

export async function readBodyWithLimit(
  response: Pick<PreviewResponse, "body" | "arrayBuffer">,
  maxBytes: number,
  url: string,
): Promise<Uint8Array> {
  if (!response.body) {
    const bytes = new Uint8Array(await response.arrayBuffer());
    if (bytes.length > maxBytes) throw contentTooLarge(maxBytes, url);
    return bytes;
  }
  // Kept one by one, a million chunks of one byte would take a hundred times their size.
  const buffer = new ArrayBuffer(0, { maxByteLength: maxBytes });
  const reader = response.body.getReader();
  try {
    for (let next = await reader.read(); !next.done; next = await reader.read()) {
      const start = buffer.byteLength;
      // Has to come before the resize, which would throw a RangeError beyond maxByteLength. With
      // 900 of 1000 bytes held, a chunk of 100 fits and one of 101 fails.
      if (start + next.value.length > maxBytes) throw contentTooLarge(maxBytes, url);
      buffer.resize(start + next.value.length);
      new Uint8Array(buffer).set(next.value, start);
    }
  } finally {
    reader.releaseLock();
  }
  // The copy has a fixed length, exactly that of the bytes read.
  return new Uint8Array(buffer.slice(0));
}

export function contentTooLarge(maxBytes: number, url: string): LinkPreviewError {
  return new LinkPreviewError(`Content exceeds ${maxBytes} bytes`, "CONTENT_TOO_LARGE", { url });
}
