export interface ImageSize {
  readonly width: number;
  readonly height: number;
}

/** Reads an image's size from its first bytes; undefined for what is no PNG, JPEG, GIF, WebP, BMP or icon. */
export function imageSizeOf(bytes: Uint8Array): ImageSize | undefined {
  const data = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  const signature = Buffer.from(bytes.subarray(0, 16)).toString("latin1");
  try {
    if (signature.startsWith("\x89PNG\r\n\x1a\n")) return size(data.getUint32(16), data.getUint32(20));
    if (signature.startsWith("\xff\xd8\xff")) return sizeOfJpeg(data);
    if (/^GIF8[79]a/.test(signature)) return size(data.getUint16(6, true), data.getUint16(8, true));
    if (/^RIFF....WEBP/s.test(signature)) return sizeOfWebp(data, signature.slice(12));
    if (signature.startsWith("BM")) return size(data.getInt32(18, true), Math.abs(data.getInt32(22, true)));
    if (signature.startsWith("\0\0\x01\0")) return sizeOfIcon(data);
  } catch (error) {
    // The image ends before it has told its size.
    if (!(error instanceof RangeError)) throw error;
  }
  return undefined;
}

function size(width: number, height: number): ImageSize | undefined {
  return width > 0 && height > 0 ? { width, height } : undefined;
}

function sizeOfJpeg(data: DataView): ImageSize | undefined {
  let at = 2;
  for (;;) {
    const marker = data.getUint8(at + 1);
    const isFrame = marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker);
    if (isFrame) return size(data.getUint16(at + 7), data.getUint16(at + 5));
    // Any number of 0xff may stand before a marker.
    at += marker === 0xff ? 1 : 2 + data.getUint16(at + 2);
  }
}

function sizeOfWebp(data: DataView, kind: string): ImageSize | undefined {
  if (kind === "VP8 ") return size(data.getUint16(26, true) & 0x3fff, data.getUint16(28, true) & 0x3fff);
  if (kind === "VP8L") {
    const packed = data.getUint32(21, true);
    return size((packed & 0x3fff) + 1, ((packed >>> 14) & 0x3fff) + 1);
  }
  if (kind === "VP8X")
    return size((data.getUint32(24, true) & 0xffffff) + 1, (data.getUint32(26, true) >>> 8) + 1);
  return undefined;
}

/** An icon holds one picture in several sizes: the largest counts. */
function sizeOfIcon(data: DataView): ImageSize | undefined {
  const sides = Array.from({ length: data.getUint16(4, true) }, (_, index) => {
    const entry = 6 + 16 * index;
    return { width: data.getUint8(entry) || 256, height: data.getUint8(entry + 1) || 256 };
  });
  return sides.sort((a, b) => b.width - a.width)[0];
}
