import { getFirstParamValue } from "./parse-content-line.ts";
import type { VcfContentLine, VcfPhotoCandidate } from "./vcf-records.ts";

/** The ordinal is the photo's place on its card, from 1. */
export function parsePhotoCandidate(
  { params, group }: VcfContentLine,
  decoded: string,
  ordinal: number,
): VcfPhotoCandidate | undefined {
  const value = decoded.trim();
  if (!value) return undefined;
  const common = { sourceName: `photo-${ordinal}`, group };
  const dataUri = parseDataUri(value);
  if (dataUri) {
    const { mimeType, isBase64, payload } = dataUri;
    if (!isBase64) return { ...common, kind: "uri", value, mimeType, estimatedBytes: null };
    const estimatedBytes = estimateBase64DecodedBytes(payload);
    return { ...common, kind: "data-uri", value: payload, mimeType, estimatedBytes };
  }
  const declaredType = getFirstParamValue(params, "MEDIATYPE") ?? getFirstParamValue(params, "TYPE");
  const mimeType = declaredType?.toLowerCase() ?? null;
  const encoding = getFirstParamValue(params, "ENCODING")?.toLowerCase();
  if (encoding !== "b" && encoding !== "base64") {
    return { ...common, kind: "uri", value, mimeType, estimatedBytes: null };
  }
  const payload = value.replace(/\s+/g, "");
  const estimatedBytes = estimateBase64DecodedBytes(payload);
  return { ...common, kind: "inline-base64", value: payload, mimeType, estimatedBytes };
}

function parseDataUri(text: string) {
  const comma = text.indexOf(",");
  if (comma < 0 || !/^data:/i.test(text)) return undefined;
  const [mimeType = "", ...parameters] = text.slice("data:".length, comma).split(";");
  return {
    mimeType: mimeType.trim().toLowerCase() || "text/plain",
    isBase64: parameters.at(-1)?.trim().toLowerCase() === "base64",
    payload: text.slice(comma + 1),
  };
}

function estimateBase64DecodedBytes(text: string): number {
  const padding = text.endsWith("==") ? 2 : text.endsWith("=") ? 1 : 0;
  return Math.floor(((text.length - padding) * 3) / 4);
}
