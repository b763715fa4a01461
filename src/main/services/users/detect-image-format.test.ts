import { expect, it } from "vitest";
import { detectImageFormat } from "./detect-image-format.ts";

it.each([
  ["ffd8ffe0", "jpeg"],
  ["ffd8", null],
  ["52494646aabbccdd57454250", "webp"],
  ["52494646aabbccdd57415645", null],
  ["49492a00", "tiff"],
  ["4d4d002a", "tiff"],
  ["424dff", "bmp"],
  ["00424d", null],
  ["", null],
])("%s begins a file of the format %s", (hex, format) => {
  expect(detectImageFormat(Buffer.from(hex, "hex"))).toBe(format);
});
