import { createHash } from "node:crypto";
import { open } from "node:fs/promises";
import { posix } from "node:path";
import { messageOf } from "../../../../../libs/message-of.ts";
import { resolveResourceIdentity } from "../../../shared/resource-identity.ts";
import { ZipArchive, type ZipEntry } from "../../../shared/zip-archive.ts";
import { CONTENT_TYPES, findPackageLayout, type PackageLayout } from "./package-layout.ts";
import {
  addRelationshipDiagnostics,
  contentTypeOf,
  parseContentTypes,
  parseRelationshipsXml,
  ROOT_RELATIONSHIPS,
  relationshipsPathOf,
} from "./relationships.ts";
import type {
  ContentTypes,
  ReferringPart,
  WordDiagnostic,
  WordMediaPart,
  WordPackage,
  WordPackagePart,
  WordRelationship,
} from "./word-package.ts";

/** A small file can unpack to more than the disk holds. */
const MAX_UNPACKED_BYTES = 2 ** 30;
/** All text is in memory, several times over. The longest books have a tenth of this. */
const MAX_TEXT_BYTES = 2 ** 27;
const HEAD_BYTES = 4100;

const OLDER_SIGNATURE = Buffer.from("d0cf11e0a1b11ae1", "hex");
const OLDER_FORMAT = "it is protected by a password, or in the older .doc format";

/** Reads what a Word file consists of, by its path or its bytes. Its pictures are only looked at. */
export async function readWordPackage(source: string | Buffer): Promise<WordPackage> {
  const archive = await openArchive(source);
  try {
    const layout = await findPackageLayout(
      (path) => findEntry(archive, path) !== undefined,
      (path) => readPart(archive, path),
    );
    refuseEndless(archive, layout);
    return await readParts(archive, typeof source === "string" ? source : "", layout);
  } finally {
    archive.close();
  }
}

export async function openArchive(source: string | Buffer): Promise<ZipArchive> {
  try {
    return await ZipArchive.open(source);
  } catch (error) {
    const isOlder = await isOlderFormat(source).catch(() => false);
    const reason = isOlder ? OLDER_FORMAT : messageOf(error);
    throw new Error(`Failed to read DOCX archive: ${reason}`, { cause: error });
  }
}

/** Protected documents are wrapped in a file of the format that Word had before. */
async function isOlderFormat(source: string | Buffer): Promise<boolean> {
  if (typeof source !== "string") return source.subarray(0, OLDER_SIGNATURE.length).equals(OLDER_SIGNATURE);
  const file = await open(source);
  try {
    const { buffer } = await file.read(Buffer.alloc(OLDER_SIGNATURE.length), 0, OLDER_SIGNATURE.length, 0);
    return buffer.equals(OLDER_SIGNATURE);
  } finally {
    await file.close();
  }
}

/** Of two with one name the later one counts. */
const findEntry = ({ entries }: ZipArchive, path: string): ZipEntry | undefined =>
  entries.findLast((entry) => entry.path === path);

async function readPart(archive: ZipArchive, path: string): Promise<string> {
  const entry = findEntry(archive, path);
  if (!entry) return "";
  refuseLongText(entry.sizeBytes);
  return readText(archive, entry);
}

function refuseLongText(bytes: number): void {
  if (bytes > MAX_TEXT_BYTES) throw new Error("The text of the document unpacks to more than 128 MiB");
}

function refuseEndless({ entries }: ZipArchive, layout: PackageLayout): void {
  const sizeOf = (isCounted: (path: string) => boolean) =>
    entries.reduce((total, { path, sizeBytes }) => total + (isCounted(path) ? sizeBytes : 0), 0);
  const textBytes = sizeOf((path) => layout.textKindOf(path) !== undefined);
  refuseLongText(textBytes);
  const mediaBytes = sizeOf((path) => layout.isMedia(path));
  if (textBytes + mediaBytes > MAX_UNPACKED_BYTES) throw new Error("The document unpacks to more than 1 GiB");
}

async function readParts(archive: ZipArchive, filePath: string, layout: PackageLayout): Promise<WordPackage> {
  const { paths } = layout;
  const diagnostics: WordDiagnostic[] = [];
  const texts = await readTexts(archive, layout);
  const textOf = (path: string) => texts.get(path) || undefined;
  const requireText = (path: string, code: string) => {
    const text = textOf(path);
    if (!text) diagnostics.push(missingPart(path, code));
    return text ?? "";
  };
  const contentTypes = parseContentTypes(requireText(CONTENT_TYPES, "content_types_missing"));
  const { parts, media } = await describeParts(archive, texts, contentTypes, layout);
  const documentXml = textOf(paths.document);
  if (!documentXml) throw new Error(`Invalid DOCX package: missing required ${paths.document} part`);
  const documentRelsXml = requireText(relationshipsPathOf(paths.document), "document_relationships_missing");
  const relationshipsOf = (part: ReferringPart) => {
    const path = paths[part];
    const xml = path && textOf(relationshipsPathOf(path));
    return xml ? parseRelationshipsXml(xml, path, contentTypes) : [];
  };
  const ofDocument = relationshipsOf("document");
  const wordPackage: WordPackage = {
    filePath,
    entries: archive.entries.map(({ path }) => path).sort(),
    parts,
    contentTypes,
    relationships: {
      root: parseRelationshipsXml(textOf(ROOT_RELATIONSHIPS) ?? "", ROOT_RELATIONSHIPS, contentTypes),
      document: ofDocument,
      footnotes: relationshipsOf("footnotes"),
      endnotes: relationshipsOf("endnotes"),
      comments: relationshipsOf("comments"),
    },
    documentXml,
    documentRelsXml,
    coreXml: textOf(paths.core) ?? "",
    appXml: textOf(paths.app) ?? "",
    ...optionalTexts(paths, textOf),
    headers: textsOfKind(texts, "header", layout),
    footers: textsOfKind(texts, "footer", layout),
    media,
    pieces: await readPieces(archive, ofDocument),
    diagnostics,
  };
  addRelationshipDiagnostics(wordPackage);
  addMediaDiagnostics(wordPackage);
  addPathDiagnostics(wordPackage);
  return wordPackage;
}

function optionalTexts(paths: PackageLayout["paths"], textOf: (path: string) => string | undefined) {
  const named = {
    stylesXml: textOf(paths.styles),
    numberingXml: textOf(paths.numbering),
    settingsXml: textOf(paths.settings),
    commentsXml: textOf(paths.comments),
    footnotesXml: textOf(paths.footnotes),
    endnotesXml: textOf(paths.endnotes),
  };
  return Object.fromEntries(Object.entries(named).filter(([, text]) => text !== undefined));
}

/** In the order of the archive. */
async function readTexts(archive: ZipArchive, layout: PackageLayout): Promise<Map<string, string>> {
  const texts = new Map<string, string>();
  for (const entry of archive.entries) {
    if (entry.isFolder || layout.textKindOf(entry.path) === undefined) continue;
    texts.set(entry.path, await readText(archive, entry));
  }
  return texts;
}

/** Some programs put all of a document into it as it was before, and leave it to Word to read that. */
async function readPieces(
  archive: ZipArchive,
  relationships: readonly WordRelationship[],
): Promise<WordPackage["pieces"]> {
  const pieces = new Map<string, readonly string[] | undefined>();
  let size = 0;
  for (const { type, isExternal, normalizedTarget: path, contentType } of relationships) {
    if (!type.endsWith("/aFChunk") || isExternal || pieces.has(path)) continue;
    const entry = findEntry(archive, path);
    size += entry?.sizeBytes ?? 0;
    refuseLongText(size);
    // Reading pages takes much that other documents don't need.
    const { readPage } = await import("./read-page.ts");
    pieces.set(path, entry && (await readPage(await readBytes(archive, entry), contentType)));
  }
  return pieces;
}

async function readBytes(archive: ZipArchive, entry: ZipEntry): Promise<Buffer> {
  const chunks: Buffer[] = [];
  for await (const chunk of archive.read(entry)) chunks.push(chunk);
  return Buffer.concat(chunks);
}

async function readText(archive: ZipArchive, entry: ZipEntry): Promise<string> {
  const bytes = await readBytes(archive, entry);
  const isUtf16 = (bytes[0] === 0xff && bytes[1] === 0xfe) || (bytes[0] === 0xfe && bytes[1] === 0xff);
  const encoding = isUtf16 ? (bytes[0] === 0xff ? "utf-16le" : "utf-16be") : "utf-8";
  return new TextDecoder(encoding).decode(bytes);
}

function textsOfKind(
  texts: ReadonlyMap<string, string>,
  kind: string,
  layout: PackageLayout,
): Map<string, string> {
  return new Map([...texts].filter(([path]) => layout.textKindOf(path) === kind));
}

async function describeParts(
  archive: ZipArchive,
  texts: ReadonlyMap<string, string>,
  contentTypes: ContentTypes,
  layout: PackageLayout,
): Promise<{ parts: Map<string, WordPackagePart>; media: WordMediaPart[] }> {
  const parts = new Map<string, WordPackagePart>();
  const media: WordMediaPart[] = [];
  for (const entry of archive.entries) {
    const { path, sizeBytes, isFolder } = entry;
    if (isFolder) continue;
    if (layout.isMedia(path)) {
      const part = await readMediaPart(archive, entry, contentTypes);
      media.push(part);
      parts.set(path, part);
      continue;
    }
    const contentType = contentTypeOf(path, contentTypes);
    const text = texts.get(path);
    parts.set(path, {
      path,
      kind: layout.textKindOf(path) ?? "other",
      ...(contentType && { contentType }),
      sizeBytes,
      ...(text !== undefined && { text }),
    });
  }
  return { parts, media };
}

/** A picture that can't be read counts as an empty one. */
export async function readMediaPart(
  archive: ZipArchive,
  entry: ZipEntry,
  contentTypes: ContentTypes,
): Promise<WordMediaPart> {
  const { path } = entry;
  const contentType = contentTypeOf(path, contentTypes);
  const { head, sizeBytes, sha256 } = await digest(archive, entry).catch(() => EMPTY);
  const identity = resolveResourceIdentity({
    originalName: posix.basename(path),
    declaredMimeType: contentType,
    declaredExtension: posix.extname(path),
    headBuffer: head,
    container: { kind: "docx", partPath: path, contentType },
  });
  return {
    path,
    kind: "media",
    ...(contentType && { contentType }),
    sizeBytes,
    originalName: identity.canonicalName,
    extension: identity.extension,
    mimeType: identity.mimeType,
    sha256,
    assetUri: `local-asset://${path}`,
  };
}

const EMPTY = { head: Buffer.alloc(0), sizeBytes: 0, sha256: createHash("sha256").digest("hex") };

async function digest(archive: ZipArchive, entry: ZipEntry): Promise<typeof EMPTY> {
  const hash = createHash("sha256");
  let head = Buffer.alloc(0);
  let sizeBytes = 0;
  for await (const chunk of archive.read(entry)) {
    if (head.length < HEAD_BYTES) head = Buffer.concat([head, chunk.subarray(0, HEAD_BYTES)]);
    hash.update(chunk);
    sizeBytes += chunk.length;
  }
  return { head, sizeBytes, sha256: hash.digest("hex") };
}

function missingPart(partPath: string, code: string): WordDiagnostic {
  return { severity: "warning", code, message: `DOCX package is missing ${partPath}`, details: { partPath } };
}

function addMediaDiagnostics({ relationships, media, diagnostics }: WordPackage): void {
  const targets = new Set(relationships.document.map(({ normalizedTarget }) => normalizedTarget));
  for (const { path } of media) {
    if (targets.has(path)) continue;
    diagnostics.push({
      severity: "info",
      code: "unreferenced_media_part",
      message: `Media part is present but not referenced by document relationships: ${path}`,
      details: { partPath: path },
    });
  }
}

function addPathDiagnostics({ parts, diagnostics }: WordPackage): void {
  for (const path of parts.keys()) {
    if (path === posix.normalize(path)) continue;
    diagnostics.push({
      severity: "warning",
      code: "non_normalized_part_path",
      message: `Package part path is not normalized: ${path}`,
      details: { partPath: path },
    });
  }
}
