import { readFileSync, statSync } from "node:fs";
import { isRecord, type PlainRecord } from "../../../../../../shared/values.ts";
import { buildInventory, NO_RESOURCES } from "../build-inventory.ts";
import { countElements, type ElementPatterns } from "../count-elements.ts";
import { countMarkdownComponents } from "../count-markdown-components.ts";
import { digestText } from "../digest-source.ts";
import { refuseAboveLimit } from "../eager-limit.ts";
import type { SourceInventory, SourceRecord } from "../source-inventory.ts";
import { stampVersion } from "../version-stamp.ts";
import { readEdnBackup, readMsgpackBackup } from "./read-roam-backup.ts";

type ReadPages = (bytes: Buffer) => unknown;

/** By the endings of their files. */
const FORMATS: ReadonlyMap<string, ReadPages> = new Map<string, ReadPages>([
  ["json", (bytes) => JSON.parse(bytes.toString())],
  ["edn", (bytes) => readEdnBackup(bytes.toString())],
  ["msgpack", readMsgpackBackup],
]);

const ROAM_PATTERNS = {
  page_ref: "[[",
  block_ref: "((",
  // No title is longer, and a bracket that is never closed must not lead through the whole graph.
  hashtag: "#(?:\\[\\[[\\s\\S]{0,1000}?\\]\\]|\\w+)",
  code_block: "```",
  bold: "**",
  italic: "__",
  table: "{{table}}",
  local_asset: "local-asset://",
} satisfies ElementPatterns;

/** Reads an export or a backup of a graph. */
export async function analyzeRoamSource(sourcePath: string, versionInput: unknown): Promise<SourceInventory> {
  const format = /\.(\w+)$/.exec(sourcePath)?.[1]?.toLowerCase() ?? "";
  const readPages = FORMATS.get(format);
  if (!readPages) {
    throw new Error(
      `roam-research-analyzer: only JSON, EDN and MessagePack files are supported. Got: ${sourcePath}`,
    );
  }
  const { size: fileSize } = statSync(sourcePath);
  refuseAboveLimit("roam graph", fileSize);
  const bytes = readFileSync(sourcePath);
  const pages = readPages(bytes);
  const records = (Array.isArray(pages) ? pages : []).filter(isPage).map(readPage);
  const countOf = (name: keyof typeof ROAM_PATTERNS) =>
    records.reduce((sum, { elements }) => sum + elements[name], 0);
  return buildInventory({
    pluginId: "roam-research",
    filePath: sourcePath,
    fileSize,
    fileHash: digestText(bytes),
    records,
    elementPatterns: ROAM_PATTERNS,
    resources: { ...NO_RESOURCES, total: countOf("local_asset") },
    versionStamp: stampVersion(versionInput, { family: "roam-research", version: format, confidence: 90 }),
    // References, tags and tables are only signs in the text, also in the vault: `elements` compares them.
    componentInventory: {
      entries: records.length,
      images: countOf("local_asset"),
      videos: 0,
      audio: 0,
      attachments: 0,
      code_blocks: records.reduce(
        (sum, { attributes }) => sum + countMarkdownComponents(attributes._rawContent).code_blocks,
        0,
      ),
    },
  });
}

type RoamPage = PlainRecord & { readonly title: string };

const isPage = (value: unknown): value is RoamPage => isRecord(value) && typeof value.title === "string";

function readPage(page: RoamPage) {
  const { title, uid, "create-time": created, "edit-time": modified } = page;
  const text = collectTexts(page).join("\n");
  const elements = countElements(text, ROAM_PATTERNS);
  return {
    id: typeof uid === "string" && uid !== "" ? uid : title,
    title,
    contentChars: text.length,
    timestamps: {
      ...(typeof created === "number" && { created }),
      ...(typeof modified === "number" && { modified }),
    },
    tags: [],
    resourceCount: elements.local_asset,
    elements,
    attributes: { _rawContent: text },
  } satisfies SourceRecord;
}

/** In reading order. Outlines can be deeper than the stack, and in a damaged graph lead in a circle. */
function collectTexts(page: PlainRecord): string[] {
  const texts: string[] = [];
  const seen = new Set<unknown>();
  const waiting = childrenOf(page);
  for (let block = waiting.pop(); block; block = waiting.pop()) {
    if (seen.has(block)) continue;
    seen.add(block);
    if (typeof block.string === "string") texts.push(block.string);
    waiting.push(...childrenOf(block));
  }
  return texts;
}

/** The last one first. */
const childrenOf = ({ children }: PlainRecord): PlainRecord[] =>
  Array.isArray(children) ? children.filter(isRecord).reverse() : [];
