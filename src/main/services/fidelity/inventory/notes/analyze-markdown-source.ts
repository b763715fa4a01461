import { readFileSync, statSync } from "node:fs";
import { basename } from "node:path";
import { scanPictures } from "../../../../features/import-v2/plugins/markdown/source/scan-pictures.ts";
import { withoutCode } from "../../../../features/import-v2/plugins/markdown/source/without-code.ts";
import { buildInventory, NO_RESOURCES } from "../build-inventory.ts";
import { countElements, sumCounts } from "../count-elements.ts";
import { countMarkdownComponents } from "../count-markdown-components.ts";
import { digestText, FramedDigest } from "../digest-source.ts";
import { refuseAboveLimit } from "../eager-limit.ts";
import { listSourceFiles, sumFileSizes } from "../list-source-files.ts";
import { MARKDOWN_PATTERNS } from "../markdown-patterns.ts";
import { readSourceText } from "../read-source-text.ts";
import type { ComponentInventory, SourceInventory, SourceRecord } from "../source-inventory.ts";
import { stampVersion } from "../version-stamp.ts";
import { readMarkdownFrontmatter } from "./read-markdown-frontmatter.ts";

const PICTURE = "(?i:avif|bmp|gif|heic|jpe?g|png|svg|tiff?|webp)";

const NOTE_PATTERNS = {
  embedded_image: "!\\[[^\\[\\]\\n]*\\]\\(",
  // Notes can be embedded in the same way.
  wikilink_embed: `!\\[\\[[^\\[\\]\\n#|]*\\.${PICTURE}(?:[#|][^\\[\\]\\n]*)?\\]\\]`,
  ...MARKDOWN_PATTERNS,
};

const WIKILINK_EMBED = new RegExp(NOTE_PATTERNS.wikilink_embed, "g");

/** Reads one note, or all in a folder. */
export async function analyzeMarkdownSource(
  sourcePath: string,
  versionInput: unknown,
): Promise<SourceInventory> {
  const paths = listSourceFiles(sourcePath, (name) => /\.(?:md|markdown)$/i.test(name));
  const fileSize = sumFileSizes(paths);
  refuseAboveLimit("markdown source", fileSize);
  const digest = new FramedDigest();
  const files = new Map(listSourceFiles(sourcePath, () => true).map((path) => [nameOfFile(path), path]));
  const notes = paths.map((path) => {
    const text = readSourceText(path);
    digest.add(basename(path), text);
    return readNote(path, text, files);
  });
  const records = notes.map(({ record }) => record);
  const imageCount = records.reduce((sum, { resourceCount }) => sum + resourceCount, 0);
  const detection = notes.some(({ hasFrontmatter }) => hasFrontmatter)
    ? { family: "markdown", version: "frontmatter", confidence: 80 }
    : { family: "markdown", version: "plain", confidence: 60 };
  return buildInventory({
    pluginId: "markdown",
    filePath: sourcePath,
    fileSize,
    fileHash: digest.finish(),
    records,
    elementPatterns: NOTE_PATTERNS,
    resources: {
      ...NO_RESOURCES,
      total: imageCount,
      byMimeType: imageCount > 0 ? { "image/*": imageCount } : {},
    },
    versionStamp: stampVersion(versionInput, detection),
    ...(records.length > 0 && { componentInventory: countComponents(records, imageCount) }),
  });
}

function readNote(path: string, text: string, files: ReadonlyMap<string, string>) {
  const { hasFrontmatter, body, tags, timestamps } = readMarkdownFrontmatter(text);
  const record = {
    id: path,
    title: basename(path),
    contentChars: body.length,
    timestamps,
    tags,
    resourceCount: countPictures(withoutCode(body), files),
    elements: countElements(body, NOTE_PATTERNS),
    attributes: { _rawContent: body },
  };
  return { record, hasFrontmatter };
}

/** One that is shown twice is stored once. No import can bring those whose files the source lacks. */
function countPictures(text: string, files: ReadonlyMap<string, string>): number {
  const images = Array.from(scanPictures(text), ({ target }) => toAddress(target));
  const embeds = Array.from(
    text.matchAll(WIKILINK_EMBED),
    ([embed]) => embed.slice(3).split(/[#|\]]/, 1)[0]!,
  );
  const targets = [...new Set([...images, ...embeds])];
  const isOnTheWeb = (target: string) => /^https?:/i.test(target);
  const paths = targets.flatMap((target) =>
    isOnTheWeb(target) ? [] : (files.get(nameOfFile(target)) ?? []),
  );
  return targets.filter(isOnTheWeb).length + countContents(new Set(paths));
}

/** Files of another size have another content. */
function countContents(paths: ReadonlySet<string>): number {
  const alike = [...Map.groupBy(paths, (path) => statSync(path).size).values()];
  const counts = alike.map((group) =>
    group.length === 1 ? 1 : new Set(group.map((path) => digestText(readFileSync(path)))).size,
  );
  return counts.reduce((sum, count) => sum + count, 0);
}

/** A title may stand behind it, and signs around it when it has blanks. */
const toAddress = (target: string): string => /^\s*(?:<([^<>]*)>|(\S*))/.exec(target)!.slice(1).join("");

/** Wherever it lies: notes find their pictures in many ways. */
function nameOfFile(path: string): string {
  const name = basename(path.replaceAll("\\", "/"));
  try {
    return decodeURIComponent(name).normalize().toLowerCase();
  } catch {
    return name.normalize().toLowerCase();
  }
}

function countComponents(records: readonly SourceRecord[], images: number): ComponentInventory {
  const texts = records.map(({ attributes }) => countMarkdownComponents(attributes._rawContent));
  return { entries: records.length, images, ...sumCounts(texts), links: 0, tables: 0 };
}
