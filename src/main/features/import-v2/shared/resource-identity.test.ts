import { expect, it } from "vitest";
import { canonicalNameOf, type ResourceIdentityInput, resolveResourceIdentity } from "./resource-identity.ts";

const JPEG = Buffer.from("ffd8ffe000104a464946", "hex");
const WAV = Buffer.from("RIFF\x24\0\0\0WAVEfmt ", "latin1");
const ZIP = Buffer.from("PK\x03\x04\x14\0", "latin1");
const TIFF = Buffer.from("II*\0\x08\0\0\0", "latin1");
const media = (...brands: string[]) => Buffer.from(`\0\0\0\x20ftyp${brands.join("")}`, "latin1");
const DOCX = "application/vnd.openxmlformats-officedocument.wordprocessingml.document";

it.each<[ResourceIdentityInput, name: string, mimeType: string, resourceType: string]>([
  [{ originalName: "voice.dat", headBuffer: WAV }, "voice.wav", "audio/wav", "audio"],
  [{ originalName: "/Library/Attachments/IMG.HEIC" }, "IMG.heic", "image/heic", "image"],
  [{ originalName: "holiday\u202Egpj.exe" }, "holidaygpj.exe", "application/octet-stream", "other"],
  [{ originalName: "IMG", uti: "Public.JPEG " }, "IMG.jpg", "image/jpeg", "image"],
  [{ originalName: "IMG", headBuffer: media("mif1", "\0\0\0\0", "heic") }, "IMG.heic", "image/heic", "image"],
  [{ originalName: "IMG", headBuffer: media("avif", "\0\0\0\0", "mif1") }, "IMG.avif", "image/avif", "image"],
  [{ originalName: "clip", headBuffer: media("qt  ") }, "clip.mov", "video/quicktime", "video"],
  [{ originalName: "song", headBuffer: media("M4A ") }, "song.m4a", "audio/m4a", "audio"],
  [
    { originalName: "memo.mp4", declaredMimeType: "audio/mp4", headBuffer: media("isom") },
    "memo.m4a",
    "audio/mp4",
    "audio",
  ],
  [
    { originalName: "film.m4v", headBuffer: media("M4V ", "\0\0\0\0", "M4A ") },
    "film.m4v",
    "video/mp4",
    "video",
  ],
  [{ originalName: "a", declaredMimeType: DOCX, headBuffer: ZIP }, "a.docx", DOCX, "document"],
  [{ originalName: "deck.sketch", headBuffer: ZIP }, "deck.sketch", "application/zip", "other"],
  [
    { originalName: "Report 2.1", headBuffer: Buffer.from("%PDF-1.7") },
    "Report 2.1.pdf",
    "application/pdf",
    "document",
  ],
  ...["BMW repair, 300 EUR", "GIFTS for Ada", "ID3 grows a tree"].map(
    (text): [ResourceIdentityInput, string, string, string] => [
      { originalName: "note.txt", headBuffer: Buffer.from(text) },
      "note.txt",
      "text/plain",
      "document",
    ],
  ),
  [
    { originalName: "main.rs", declaredMimeType: "text/plain; charset=utf-8" },
    "main.rs",
    "text/plain",
    "document",
  ],
  [
    {
      originalName: "image1",
      declaredExtension: ".png",
      container: { kind: "docx", partPath: "word/media/image1" },
    },
    "image1.png",
    "image/png",
    "image",
  ],
  [{ originalName: "feed", declaredMimeType: "text/xml" }, "feed.xml", "text/xml", "document"],
  ...["house.dwg", "script.py", "backup.7z.001"].map(
    (originalName): [ResourceIdentityInput, string, string, string] => [
      { originalName, declaredMimeType: "application/octet-stream", headBuffer: Buffer.from("AC1032") },
      originalName,
      "application/octet-stream",
      "other",
    ],
  ),
  [{ originalName: "IMG_1.NEF", headBuffer: TIFF }, "IMG_1.nef", "image/tiff", "image"],
  [
    { originalName: "data.csv", declaredMimeType: "application/vnd.ms-excel" },
    "data.csv",
    "application/vnd.ms-excel",
    "document",
  ],
  [
    { originalName: "logo.ai", headBuffer: Buffer.from("%PDF-1.7") },
    "logo.ai",
    "application/pdf",
    "document",
  ],
  [{ originalName: "fax.dat", headBuffer: TIFF }, "fax.tif", "image/tiff", "image"],
  [{ originalName: "IMG_2.CR3", headBuffer: media("crx ") }, "IMG_2.cr3", "image/x-canon-cr3", "image"],
  [{ originalName: "old.zip" }, "old.zip", "application/octet-stream", "other"],
  [
    { originalName: "JPEG", headBuffer: JPEG.subarray(0, 2) },
    "JPEG.bin",
    "application/octet-stream",
    "other",
  ],
])("%o is stored as %s", (input, canonicalName, mimeType, resourceType) => {
  expect(resolveResourceIdentity(input)).toMatchObject({ canonicalName, mimeType, resourceType });
  if (!input.declaredExtension) expect(canonicalNameOf(input.originalName, mimeType)).toBe(canonicalName);
});

it("takes a file whose type nobody has noted for what its name says", () => {
  expect(["photo.png", "photo"].map((name) => canonicalNameOf(name, ""))).toEqual(["photo.png", "photo.bin"]);
});

it("tells which hints contradict the file's bytes", () => {
  const input = { originalName: "photo.png", declaredMimeType: "image/png", headBuffer: JPEG };
  expect(resolveResourceIdentity(input)).toMatchObject({
    canonicalName: "photo.jpg",
    extension: "jpg",
    confidence: "high",
    evidence: [{ source: "magic-bytes", weight: 100 }, { source: "declared-mime" }, { source: "extension" }],
    diagnostics: [
      {
        code: "resource_identity_declared_mime_conflict",
        message: "Declared MIME image/png conflicts with detected image/jpeg.",
      },
      {
        code: "resource_identity_extension_conflict",
        message: "Extension .png conflicts with detected image/jpeg.",
      },
    ],
  });
  const generic = { ...input, originalName: "photo.jpeg", declaredMimeType: "application/octet-stream" };
  expect(resolveResourceIdentity(generic)).toMatchObject({ extension: "jpeg", diagnostics: [] });
});

it("admits that it knows nothing", () => {
  expect(resolveResourceIdentity({ originalName: "data.xyz" })).toMatchObject({
    extension: "xyz",
    mimeType: "application/octet-stream",
    confidence: "low",
    evidence: [
      { source: "extension", value: "xyz" },
      { source: "fallback", extension: "bin" },
    ],
  });
});
