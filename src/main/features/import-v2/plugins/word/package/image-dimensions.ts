import { imageSize } from "image-size";

/** In pixels. */
export interface ImageDimensions {
  readonly width: number;
  readonly height: number;
}

/** The size of a picture, or null when its first bytes don't tell it. */
export function readImageDimensions(bytes: Uint8Array): ImageDimensions | null {
  return sizeOf(bytes, undefined);
}

/** @uncalled For what takes no other pictures. Documents may hold any. */
export function readJpegDimensions(bytes: Uint8Array): ImageDimensions | null {
  return sizeOf(bytes, "jpg");
}

/** @uncalled As `readJpegDimensions`. */
export function readWebpDimensions(bytes: Uint8Array): ImageDimensions | null {
  return sizeOf(bytes, "webp");
}

function sizeOf(bytes: Uint8Array, wantedType: string | undefined): ImageDimensions | null {
  try {
    const { type, width, height } = imageSize(bytes);
    const isValid = [width, height].every((side) => Number.isInteger(side) && side > 0);
    return isValid && (wantedType ?? type) === type ? { width, height } : null;
  } catch {
    return null;
  }
}
