import { createReadStream, statSync } from "node:fs";
import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import { streamingFileHash } from "../../../../features/import-v2/shared/streaming-file-hash.ts";
import { buildInventory } from "../build-inventory.ts";
import { countElements, type ElementPatterns, sumCounts } from "../count-elements.ts";
import { refuseAboveLimit } from "../eager-limit.ts";
import type { SourceInventory, SourceTimestamps } from "../source-inventory.ts";
import { splitMimeTypes } from "../split-mime-types.ts";
import { type FormatDetection, stampVersion } from "../version-stamp.ts";
import { type EnexNote, EnexNoteReader, type EnexResource } from "./enex-note-reader.ts";

const logger = OTelLoggerFactory.getLogger("kestrune.features.fidelity-analysis");

/** Blocks hold the markup of notes as it stood in the source. */
const ENML_PATTERNS = {
  link: "<a ",
  table: "<table",
  code_block: ["<pre", "-en-codeblock:"],
  ordered_list: "<ol",
  unordered_list: "<ul",
  list_item: "<li",
  checkbox: "<en-todo",
  heading_1: "<h1",
  heading_2: "<h2",
  heading_3: "<h3",
  heading_4: "<h4",
  media_ref: "<en-media",
  encrypted: "<en-crypt",
} satisfies ElementPatterns;

const TEXT_ATTRIBUTES = {
  source: "source",
  author: "author",
  sourceUrl: "source-url",
  sourceApplication: "source-application",
  reminderTime: "reminder-time",
  placeName: "place-name",
  contentClass: "content-class",
  reminderOrder: "reminder-order",
};
const COORDINATES = ["latitude", "longitude", "altitude"];

/** Tells readers of older versions that there are tasks which they can't see. */
const TASK_PLACEHOLDER = /<div[^<>]*--en-task-group:true[^<>]*>(?:<div[^<>]*>[^<]*<\/div>)*<\/div>/g;

const TOLD_ERRORS = 5;
const COMPACT_TIME = /^(\d{4})(\d\d)(\d\d).(\d\d)(\d\d)(\d\d)/;

/** Reads an export of notes one after the other. */
export async function analyzeEnexSource(sourcePath: string, versionInput: unknown): Promise<SourceInventory> {
  const { size: fileSize } = statSync(sourcePath);
  const { sha256: fileHash } = await streamingFileHash(sourcePath);
  const reader = new EnexNoteReader();
  const records: ReturnType<typeof readNote>[] = [];
  const resources: EnexResource[] = [];
  let textChars = 0;
  for await (const note of reader.read(createReadStream(sourcePath, "utf8"))) {
    textChars += note.content.length;
    refuseAboveLimit("text of the notes", textChars);
    records.push(readNote(note));
    resources.push(...note.resources);
  }
  logErrors(sourcePath, reader.errors);
  const byMimeType = sumCounts(resources.map(({ mimeType }) => ({ [mimeType]: 1 })));
  const totalBase64Chars = resources.reduce((sum, { sizeBytes }) => sum + 4 * Math.ceil(sizeBytes / 3), 0);
  const countOf = (...names: (keyof typeof ENML_PATTERNS)[]) =>
    records.reduce((sum, { elements }) => names.reduce((part, name) => part + elements[name], sum), 0);
  return buildInventory(
    {
      pluginId: "evernote",
      filePath: sourcePath,
      fileSize,
      fileHash,
      records,
      elementPatterns: ENML_PATTERNS,
      resources: {
        total: resources.length,
        byMimeType,
        totalBase64Chars,
        estimatedBinaryBytes: Math.floor((totalBase64Chars * 3) / 4),
      },
      versionStamp: stampVersion(versionInput, detectFormat(reader.version)),
      componentInventory: {
        entries: records.length,
        ...splitMimeTypes(byMimeType),
        links: countOf("link"),
        tables: countOf("table"),
        code_blocks: countOf("code_block"),
        lists: countOf("ordered_list", "unordered_list"),
        headings: countOf("heading_1", "heading_2", "heading_3", "heading_4"),
        tags: records.reduce((sum, { tags }) => sum + tags.length, 0),
      },
    },
    { isDensityCapped: false },
  );
}

function readNote(note: EnexNote) {
  const { title = "(untitled)", tags, tasks, resources } = note;
  const content = [note.content.replace(TASK_PLACEHOLDER, ""), ...tasks].join("\n");
  return {
    id: title,
    title,
    contentChars: content.length,
    timestamps: readTimestamps(note),
    tags: tags.toSorted(),
    resourceCount: resources.length,
    elements: countElements(content, ENML_PATTERNS),
    attributes: { ...readAttributes(note), _rawContent: content },
  };
}

function readAttributes({ attributes }: EnexNote): Record<string, string | number> {
  const texts = Object.entries(TEXT_ATTRIBUTES).map(([key, name]) => [key, attributes.get(name)] as const);
  const numbers = COORDINATES.map((name) => [name, attributes.get(name)] as const);
  return {
    ...Object.fromEntries(texts.flatMap(([key, value]) => (value ? [[key, value]] : []))),
    ...Object.fromEntries(numbers.flatMap(([key, value]) => (value ? [[key, Number(value)]] : []))),
  };
}

function readTimestamps({ created: createdText, updated }: EnexNote): SourceTimestamps {
  const created = parseEnexCompactTimestamp(createdText);
  const modified = parseEnexCompactTimestamp(updated);
  return { ...(created !== undefined && { created }), ...(modified !== undefined && { modified }) };
}

/** Always in UTC. What is beyond its range carries over: there are notes of 30 February. */
export function parseEnexCompactTimestamp(text = ""): number | undefined {
  const [, ...fields] = COMPACT_TIME.exec(text) ?? [];
  const [year, month, day, hour, minute, second] = fields.map(Number);
  return year === undefined ? undefined : Date.UTC(year, month! - 1, day, hour, minute, second);
}

function detectFormat(version: string | undefined): FormatDetection {
  if (version === undefined) return { family: "evernote", version: "unknown", confidence: 0 };
  return { family: "evernote", version: version || "unknown", confidence: version ? 95 : 70 };
}

/** The notes before a damaged place stand. */
function logErrors(filePath: string, errors: readonly string[]): void {
  if (errors.length === 0) return;
  logger.warn("ENEX parse errors during fidelity analysis", {
    filePath,
    errorCount: errors.length,
    errors: errors.slice(0, TOLD_ERRORS),
  });
}
