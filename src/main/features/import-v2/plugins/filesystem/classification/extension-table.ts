/*
 * Spells out in a compact list how each known extension is treated, and unfolds it once, on
 * loading, into a map for classifyFile.
 */
import type { BlockifierKey, FileClassification, PreviewRenderer } from "./file-classification.ts";

/**
 * Extensions and renderers are lists with single spaces between them. A blockifier key makes the
 * content into blocks; without one the file is only referenced.
 */
type Row = readonly [extensions: string, fileKind: string, renderers: string, blockifierKey?: BlockifierKey];

/**
 * An extension should stand in one row only, as a later one would replace it in the map. A row
 * with "promote" also needs a sniffer for its extension, or classifyFile takes the renderer away
 * again. "txt" and "log" share a kind, but only the first becomes blocks.
 */
const ROWS: readonly Row[] = [
  ["md markdown", "markdown-document", "base blockified metadata", "markdown"],
  ["docx", "word-document", "base blockified metadata", "word"],
  ["pdf", "pdf-document", "base blockified metadata", "pdf"],
  ["csv", "csv-table", "base blockified metadata", "csv"],
  ["png jpg jpeg gif webp", "image", "base media metadata"],
  ["heic heif tiff tif raw cr2 nef arw dng", "image-unsupported", "base metadata"],
  ["mp3 wav m4a flac aac ogg", "audio", "base media metadata"],
  ["mp4 mov webm mkv avi", "video", "base media metadata"],
  ["svg", "svg-text", "base text metadata"],
  ["txt", "plain-text", "base blockified metadata", "text"],
  ["log", "plain-text", "base text metadata"],
  ["json", "json-text", "base text metadata"],
  ["yaml yml", "yaml-text", "base text metadata"],
  ["xml", "xml-text", "base text metadata"],
  ["toml", "toml-text", "base text metadata"],
  ["ini", "ini-text", "base text metadata"],
  ["ts tsx js jsx py rb go rs java c cpp h sh css scss html", "source-text", "base text metadata"],
  ["ics", "ics-calendar", "base text promote metadata"],
  ["vcf", "vcf-contacts", "base text promote metadata"],
  ["mbox", "mbox-email", "base promote metadata"],
  ["enex", "evernote-export", "base promote metadata"],
  ["pst", "outlook-pst-archive", "base promote metadata"],
  ["sqlite", "sqlite-database", "base promote metadata"],
  ["edn", "roam-export", "base text promote metadata"],
];

/** How files are treated, by their extensions in lower case. */
export const EXTENSION_TABLE: ReadonlyMap<string, FileClassification> = new Map(
  ROWS.flatMap(([extensions, fileKind, renderers, blockifierKey]) => {
    // The renderers are cast, so the compiler does not notice a misspelt one in a row.
    const classification: FileClassification = {
      fileKind,
      treatment: blockifierKey ? "blockify" : "reference",
      entitySubtype: "filesystem",
      previewRenderers: renderers.split(" ") as PreviewRenderer[],
      ...(blockifierKey && { blockifierKey }),
    };
    // "md markdown" gives two entries that share one object, so it must not be changed.
    return extensions.split(" ").map((extension) => [extension, classification] as const);
  }),
);
