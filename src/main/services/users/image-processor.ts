import type { NamedLogger } from "../../core/logging/named-logger.ts";
import { detectImageFormat, type ImageFormat } from "./detect-image-format.ts";
import type { UserServiceConfig } from "./user-service-config.ts";

/** In pixels. */
export interface ImageDimensions {
  readonly width: number;
  readonly height: number;
}

export type ImageValidationResult =
  | { readonly valid: true; readonly metadata: { readonly format: ImageFormat; readonly size: number } }
  | { readonly valid: false; readonly error: string };

export interface ImagePreview {
  readonly dataUrl: string;
  readonly dimensions: ImageDimensions;
}

export interface ImageInfo {
  readonly format: ImageFormat | "unknown";
  readonly dimensions: ImageDimensions;
  readonly size: number;
}

export interface ProcessedProfileImage {
  readonly profile: Uint8Array;
  readonly thumbnail: Uint8Array;
  readonly metadata: {
    readonly originalSize: number;
    readonly profileSize: number;
    readonly thumbnailSize: number;
    readonly dimensions: ImageDimensions;
  };
}

const UNKNOWN_DIMENSIONS: ImageDimensions = { width: 0, height: 0 };
const COMPONENT = { component: "ImageProcessor" };

/** Checks and passes on pictures without ever decoding them: what is stored are the bytes that were chosen. */
export class ImageProcessor {
  readonly #config: UserServiceConfig["image"];
  readonly #logger: NamedLogger;

  constructor(config: UserServiceConfig, logger: NamedLogger) {
    this.#config = config.image;
    this.#logger = logger;
  }

  /** The first bytes suffice where the size of the whole picture is given. */
  async validateImage(bytes: Uint8Array, size = bytes.length): Promise<ImageValidationResult> {
    const { allowedFormats, maxFileSize } = this.#config;
    const format = detectImageFormat(bytes);
    if (!format) return { valid: false, error: "Invalid image format" };
    if (!allowedFormats.includes(`image/${format}`)) {
      return { valid: false, error: `Unsupported format: ${format}` };
    }
    if (size > maxFileSize) {
      const error = `File too large: ${inMegabytes(size)}MB (max: ${inMegabytes(maxFileSize)}MB)`;
      return { valid: false, error };
    }
    return { valid: true, metadata: { format, size } };
  }

  async generatePreview(bytes: Uint8Array): Promise<ImagePreview> {
    const format = detectImageFormat(bytes) ?? "jpeg";
    try {
      const base64 = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length).toString("base64");
      return { dataUrl: `data:image/${format};base64,${base64}`, dimensions: UNKNOWN_DIMENSIONS };
    } catch (error) {
      // A text has a greatest length.
      this.#logger.error("Preview generation failed", { ...COMPONENT, error });
      throw new Error("Failed to generate preview", { cause: error });
    }
  }

  async processImage(bytes: Uint8Array, cropData?: unknown): Promise<ProcessedProfileImage> {
    if (cropData) {
      this.#logger.warn("Crop data provided but image processing is disabled", COMPONENT);
    }
    const { profileSize } = this.#config;
    const size = bytes.length;
    return {
      profile: bytes,
      thumbnail: bytes,
      metadata: {
        originalSize: size,
        profileSize: size,
        thumbnailSize: size,
        dimensions: { width: profileSize, height: profileSize },
      },
    };
  }

  async getImageInfo(bytes: Uint8Array): Promise<ImageInfo> {
    return {
      format: detectImageFormat(bytes) ?? "unknown",
      dimensions: UNKNOWN_DIMENSIONS,
      size: bytes.length,
    };
  }
}

function inMegabytes(bytes: number): string {
  return (bytes / 1024 / 1024).toFixed(2);
}
