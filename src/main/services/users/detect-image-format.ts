const SIGNATURES = [
  ["jpeg", /^ffd8ff/],
  ["png", /^89504e47/],
  ["gif", /^474946/],
  // A RIFF file, whose kind stands after its size.
  ["webp", /^52494646.{8}57454250/],
  ["tiff", /^49492a00/],
  ["tiff", /^4d4d002a/],
  ["bmp", /^424d/],
] as const;

/** As many bytes as the longest signature has. */
export const SIGNATURE_LENGTH = 12;

export type ImageFormat = (typeof SIGNATURES)[number][0];

/** Tells a picture's format from its first bytes, whatever its file is called. */
export function detectImageFormat(bytes: Uint8Array): ImageFormat | null {
  const head = Buffer.from(bytes.subarray(0, SIGNATURE_LENGTH)).toString("hex");
  return SIGNATURES.find(([, signature]) => signature.test(head))?.[0] ?? null;
}
