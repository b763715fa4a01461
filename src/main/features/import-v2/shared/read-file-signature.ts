export interface FileSignature {
  readonly mimeType: string;
  readonly extension: string;
}

type Signature = readonly [mimeType: string, extension: string, matches: (head: Buffer) => boolean];

const SHORTEST_HEAD = 3;
const BRANDS_START = 8;
const BRANDS_END = 64;

const startsWith = (...texts: readonly string[]) => {
  const beginnings = texts.map((text) => Buffer.from(text, "latin1"));
  return (head: Buffer) => beginnings.some((bytes) => head.subarray(0, bytes.length).equals(bytes));
};
const isRiff = (format: string) => (head: Buffer) =>
  head.toString("latin1", 0, 4) === "RIFF" && head.toString("latin1", 8, 12) === format;

const SIGNATURES: readonly Signature[] = [
  ["image/png", "png", (head) => head.length >= 8 && startsWith("\x89PNG")(head)],
  ["image/jpeg", "jpg", startsWith("\xff\xd8\xff")],
  ["image/gif", "gif", startsWith("GIF8")],
  ["image/webp", "webp", isRiff("WEBP")],
  // What follows a bitmap's size is always zero. Without this, a note about a "BMW" would be a picture.
  ["image/bmp", "bmp", (head) => startsWith("BM")(head) && !head.subarray(6, 10).some(Boolean)],
  ["image/tiff", "tif", startsWith("II*\0", "MM\0*")],
  ["audio/wav", "wav", isRiff("WAVE")],
  ["audio/ogg", "ogg", startsWith("OggS")],
  // The number of a version follows, and never a letter.
  ["audio/mpeg", "mp3", (head) => startsWith("ID3")(head) && !(head[3]! >= 0x20)],
  ["application/pdf", "pdf", startsWith("%PDF")],
];
const isZip = startsWith("PK\x03\x04");

const HEIC_BRANDS = ["heic", "heix", "heim", "heis", "hevc", "hevx", "hevm", "hevs"];
const HEIF_BRANDS = ["mif1", "msf1", "heif"];
const AUDIO_BRANDS = ["M4A ", "M4B ", "M4P ", "F4A ", "F4B "];

/** Tells a file's type from its first bytes. */
export function readFileSignature(bytes: Uint8Array | undefined): FileSignature | undefined {
  if (!bytes || bytes.length < SHORTEST_HEAD) return undefined;
  const head = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  const signature = SIGNATURES.find(([, , matches]) => matches(head));
  if (signature) return { mimeType: signature[0], extension: signature[1] };
  if (head.length >= 12 && head.toString("latin1", 4, 8) === "ftyp") return readMediaBrands(head);
  return isZip(head) ? { mimeType: "application/zip", extension: "zip" } : undefined;
}

function readMediaBrands(head: Buffer): FileSignature {
  const brands = head.toString("latin1", BRANDS_START, BRANDS_END).match(/.{4}/gs) ?? [];
  const [majorBrand = ""] = brands;
  const hasOneOf = (wanted: readonly string[]) => brands.some((brand) => wanted.includes(brand));
  if (hasOneOf(HEIC_BRANDS)) return { mimeType: "image/heic", extension: "heic" };
  // Such pictures also name the brands of HEIF, as which no browser would show them.
  if (hasOneOf(["avif", "avis"])) return { mimeType: "image/avif", extension: "avif" };
  if (hasOneOf(HEIF_BRANDS)) return { mimeType: "image/heif", extension: "heif" };
  if (majorBrand === "crx ") return { mimeType: "image/x-canon-cr3", extension: "cr3" };
  if (majorBrand === "qt  ") return { mimeType: "video/quicktime", extension: "mov" };
  // Films name the audio brands too, but not in the first place.
  if (AUDIO_BRANDS.includes(majorBrand)) return { mimeType: "audio/m4a", extension: "m4a" };
  return { mimeType: "video/mp4", extension: "mp4" };
}
