import type { PhotoLimits } from "./photo-extractor.ts";

const DEFAULT_MAX_INLINE_PHOTO_BYTES = 10 * 1024 * 1024;
const DEFAULT_MAX_INLINE_PHOTO_BYTES_PER_CARD = 25 * 1024 * 1024;

export interface VcfOptions extends PhotoLimits {
  /** Refuses cards that are not quite in order. */
  readonly strictMode: boolean;
}

export function readVcfOptions(config: Readonly<Record<string, unknown>> = {}): VcfOptions {
  return {
    strictMode: config.strictMode === true,
    maxInlinePhotoBytes: readLimit(config.maxInlinePhotoBytes, DEFAULT_MAX_INLINE_PHOTO_BYTES),
    maxInlinePhotoBytesPerCard: readLimit(
      config.maxInlinePhotoBytesPerCard,
      DEFAULT_MAX_INLINE_PHOTO_BYTES_PER_CARD,
    ),
  };
}

function readLimit(value: unknown, usual: number): number {
  return typeof value === "number" && Number.isFinite(value) && value > 0 ? Math.floor(value) : usual;
}
