import { expect, it } from "vitest";
import { PIXEL } from "../testing/write-docx.ts";
import { readImageDimensions, readJpegDimensions, readWebpDimensions } from "./image-dimensions.ts";

const FRAME = "ffc0 0011 08 01e0 0280 03 011100 021100 031100";
const riff = (chunk: string, data: string) =>
  Buffer.concat([Buffer.from("RIFF\0\0\0\0WEBP"), Buffer.from(chunk), Buffer.from(`00000000${data}`, "hex")]);

it.each([
  ["a GIF", PIXEL, { width: 1, height: 1 }],
  ["a JPEG", `ffd8 ffe0 0004 0000 ${FRAME} ffd9`, { width: 640, height: 480 }],
  ["a WebP of the lossless kind", riff("VP8L", "2f7fc27700000000000000"), { width: 640, height: 480 }],
  ["a JPEG that is cut off", "ffd8 ffda 0004 0000", null],
  ["no picture", "00", null],
])("reads the size of %s", (_, bytes, size) => {
  const picture = typeof bytes === "string" ? Buffer.from(bytes.replaceAll(" ", ""), "hex") : bytes;
  expect(readImageDimensions(picture)).toEqual(size);
});

it("tells one kind from another", () => {
  expect([readJpegDimensions(PIXEL), readWebpDimensions(PIXEL)]).toEqual([null, null]);
});
