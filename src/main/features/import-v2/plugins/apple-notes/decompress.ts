import { gunzipSync, inflateRawSync, inflateSync } from "node:zlib";

const METHODS = [gunzipSync, inflateSync, inflateRawSync];

/** Nothing when the bytes are not compressed in any way that Notes has used, or hold more than that. */
export function decompress(bytes: Uint8Array, maxOutputLength: number): Buffer | undefined {
  for (const method of METHODS) {
    try {
      return method(bytes, { maxOutputLength });
    } catch {
      // The next method may fit.
    }
  }
  return undefined;
}
