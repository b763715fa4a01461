import { readFileSync } from "node:fs";
import { basename } from "node:path";
import { readWordPackage } from "../../../../features/import-v2/plugins/word/package/read-word-package.ts";
import type {
  ReferringPart,
  WordPackage,
} from "../../../../features/import-v2/plugins/word/package/word-package.ts";
import { messageOf } from "../../../../libs/message-of.ts";
import { buildInventory, NO_RESOURCES } from "../build-inventory.ts";
import { sumCounts } from "../count-elements.ts";
import { FramedDigest } from "../digest-source.ts";
import { refuseAboveLimit } from "../eager-limit.ts";
import { listSourceFiles, sumFileSizes } from "../list-source-files.ts";
import { readDateText } from "../read-date-text.ts";
import type { SourceInventory, SourceTimestamps } from "../source-inventory.ts";
import { stampVersion } from "../version-stamp.ts";
import { readWordText } from "./read-word-text.ts";
import { readXml } from "./read-xml.ts";

/** Reads one document, or all in a folder. */
export async function analyzeWordSource(sourcePath: string, versionInput: unknown): Promise<SourceInventory> {
  const paths = listSourceFiles(sourcePath, (name) => /\.docx$/i.test(name));
  const fileSize = sumFileSizes(paths);
  refuseAboveLimit("word source", fileSize);
  const digest = new FramedDigest();
  const records = [];
  for (const path of paths) {
    digest.add(basename(path), readFileSync(path));
    records.push(await buildDocxFileRecord(path));
  }
  const elements = sumCounts(records.map((record) => record.elements));
  const { image = 0, hyperlink = 0, table = 0, list_item = 0, ...headings } = elements;
  const byMimeType = sumCounts(records.map(({ attributes }) => attributes.resourcesByMime));
  const mediaCount = records.reduce((sum, { resourceCount }) => sum + resourceCount, 0);
  // One that is shown twice is stored once.
  const images = records.reduce(
    (sum, record) => sum + Math.min(record.elements.image, record.resourceCount),
    0,
  );
  const isKnown = records.length === 0 || records.some(({ timestamps }) => timestamps.created !== undefined);
  return buildInventory({
    pluginId: "word",
    filePath: sourcePath,
    fileSize,
    fileHash: digest.finish(),
    records,
    // In the vault a document is plain text: what is a heading or in a list is told beside it.
    elementPatterns: Object.fromEntries(Object.keys(elements).map((name) => [name, []])),
    resources: { ...NO_RESOURCES, total: mediaCount, byMimeType },
    versionStamp: stampVersion(versionInput, {
      family: "word",
      ...(isKnown ? { version: "ooxml", confidence: 90 } : { version: "unknown", confidence: 50 }),
    }),
    componentInventory: {
      entries: records.length,
      images,
      attachments: mediaCount - image,
      links: hyperlink,
      tables: table,
      lists: list_item,
      headings: Object.values<number>(headings).reduce((sum, count) => sum + count, 0),
    },
  });
}

async function buildDocxFileRecord(path: string) {
  const wordPackage = await openPackage(path);
  const { documentXml, stylesXml, footnotesXml, endnotesXml, commentsXml, relationships } = wordPackage;
  const body = { name: "document" as const, ...readWordText(documentXml, relationships.document, stylesXml) };
  const notes = [
    ["footnotes", footnotesXml],
    ["endnotes", endnotesXml],
    ["comments", commentsXml],
  ] as const;
  const read = [
    body,
    ...notes.flatMap(([name, xml]) => (xml ? { name, ...readWordText(xml, relationships[name]) } : [])),
  ];
  const text = read.flatMap((part) => part.text || []).join("\n");
  const image = read.reduce((sum, { elements }) => sum + elements.image, 0);
  const shown = new Set(read.flatMap((part) => findPictures(wordPackage, part)));
  const files = wordPackage.media.filter(({ path: part }) => shown.has(part));
  // One that the package holds under two names is stored once.
  const media = [...new Map(files.map((file) => [file.sha256, file])).values()];
  return {
    id: path,
    title: basename(path),
    contentChars: text.length,
    timestamps: readTimestamps(wordPackage.coreXml),
    tags: [],
    resourceCount: media.length,
    elements: { ...body.elements, image },
    attributes: {
      resourcesByMime: sumCounts(media.map(({ mimeType }) => ({ [mimeType]: 1 }))),
      _rawContent: text,
    },
  };
}

/** The paths of what a part shows. A package also holds logos for the head of all pages, and other forms of pictures. */
const findPictures = (
  { relationships }: WordPackage,
  { name, pictureIds }: { readonly name: ReferringPart; readonly pictureIds: readonly string[] },
): string[] =>
  relationships[name]
    .filter(({ id }) => pictureIds.includes(id))
    .map(({ normalizedTarget }) => normalizedTarget);

async function openPackage(path: string) {
  try {
    return await readWordPackage(path);
  } catch (error) {
    throw new Error(`Failed to read DOCX archive at ${basename(path)}: ${messageOf(error)}`, {
      cause: error,
    });
  }
}

function readTimestamps(coreXml: string): SourceTimestamps {
  const times: { created?: number; modified?: number } = {};
  if (!coreXml.trim()) return times;
  readXml(coreXml, {
    open() {},
    text(text, path) {
      const name = path.at(-1);
      const time = name === "created" || name === "modified" ? readDateText(text) : undefined;
      if (time !== undefined) times[name as keyof typeof times] = time;
    },
  });
  return times;
}
