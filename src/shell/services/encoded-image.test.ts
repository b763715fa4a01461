/*
 * Feeds EncodedImage the beginnings of image files, as bytes and as data addresses, and sources
 * that hold no image. Nothing is decoded: a size found in the first bytes is all that makes an
 * image count as not empty.
 */
import { describe, expect, it } from "vitest";
import { EncodedImage } from "./encoded-image.ts";

// Each is 3 × 2 pixels, cut off behind its size.
const FIRST_BYTES = {
  png: "89504e470d0a1a0a0000000d494844520000000300000002",
  jpeg: "ffd8ffe000040000ffffc0000b0800020003010111",
  gif: "47494638396103000200",
  "lossless webp": "524946461c000000574542505650384c0f0000002f02400000",
  "lossy webp": "52494646320000005745425056503820260000007001009d012a03000200",
  "webp with alpha": "524946465400000057454250565038580a00000010000000020000010000",
  "bmp, top row first": "424d9a000000000000009200000028000000" + "03000000feffffff",
  icon: "00000100020002020000010001004000000016000000" + "03020000010001004000000056000000",
};

describe("EncodedImage", () => {
  it.each(Object.entries(FIRST_BYTES))("knows the size of a %s", (_, hex) => {
    const bytes = Buffer.from(hex, "hex");
    expect(new EncodedImage(bytes).size()).toEqual({ width: 3, height: 2 });
    expect(new EncodedImage(`data:image/any;base64,${bytes.toString("base64")}`).isEmpty()).toBe(false);
    // Six bytes already show the signature of some formats, such as GIF; reading the size then
    // runs past the end, and the RangeError becomes an empty image.
    expect(new EncodedImage(bytes.subarray(0, 6)).isEmpty()).toBe(true);
  });

  it("is empty when there is no image", () => {
    // The missing file and the lone percent sign throw while being read, which leaves no bytes;
    // the others give bytes without a known signature.
    for (const source of [
      new Uint8Array(),
      Buffer.from("<svg/>"),
      "/no/such/file.png",
      "data:,%",
      "data:,text",
    ]) {
      const image = new EncodedImage(source);
      expect([image.isEmpty(), image.size()]).toEqual([true, { width: 0, height: 0 }]);
    }
  });
});
