import { open } from "node:fs/promises";
import { SIGNATURE_LENGTH } from "./detect-image-format.ts";
import type { ImageProcessor, ImageValidationResult } from "./image-processor.ts";

/** Reads a chosen picture. What is no picture or too large is refused after its first bytes. */
export async function readImageFile(
  path: string,
  images: Pick<ImageProcessor, "validateImage">,
): Promise<Uint8Array | Extract<ImageValidationResult, { valid: false }>> {
  await using file = await open(path);
  const { size } = await file.stat();
  const { buffer, bytesRead } = await file.read(new Uint8Array(SIGNATURE_LENGTH), 0, SIGNATURE_LENGTH, 0);
  const validation = await images.validateImage(buffer.subarray(0, bytesRead), size);
  return validation.valid ? file.readFile() : validation;
}
