import { extname } from "node:path";
import { IMPORTABLE_DATASOURCES } from "../../../../../shared/datasources/datasources.ts";
import { X_TWITTER } from "../../../../../shared/datasources/sources/x-twitter.ts";
import { advise, READ_FROM_BROWSER, type Refusal } from "../../../../../shared/imports/refusal.ts";
import { isRecord } from "../../../../../shared/values.ts";
import { scoreConversations, scoreTelegram } from "../orchestration/classify-zip-entries.ts";
import { sniffRecordSet } from "../plugins/filesystem/classification/sniff-record-set.ts";
import { validateMboxContent } from "../plugins/mail/mbox/source/validate-mbox-content.ts";
import { isTranscript } from "../plugins/otter/is-transcript.ts";
import { detectRaindropCsvHeaders } from "../plugins/raindrop/csv/raindrop-csv-headers.ts";
import { isOwnName } from "./is-own-name.ts";

/** What the content of a file says about it, whatever it is called. */
export type Proof =
  /** The id of the one importer that reads it, or null for what is none of the exports that it might be by its name. */
  | { readonly kind: string | null }
  /** Known, and yet nothing here reads it. */
  | { readonly refusal: Refusal };

/** A conversation may be long, and what tells its service stand behind its text. */
export const LOOKED_AT_BYTES = 1024 * 1024;

export const ROAM_JSON = advise("This is Roam's JSON.", "In Roam's Export All, choose EDN.");
/** Of an older archive of X. Programs have files of this name, too. */
export const POSTS = "tweet.js";
const SAMPLE_SIZE = 20;
const TEXTS = [".json", ".csv", ".txt"];
/** Maybe after a byte-order mark. */
const MAILS = /^(?:\xEF\xBB\xBF)?From /;
/** As all browsers export them, whatever they call the file. */
const BOOKMARKS = /^(?:\xEF\xBB\xBF)?<!DOCTYPE NETSCAPE-Bookmark-file/i;
/** Claude hands one out in place of its export. */
export const isListOfLinks = (name: string): boolean => /^manifest-.+\.json$/i.test(name);
export const LINKS_ONLY = advise(
  "This is only a list of links.",
  "Open them in your browser, and drop here what you get.",
);

/** Where an import reads whole folders, it looks for the name. */
function explainRenamed(kind: string, name: string): Refusal | undefined {
  const source = IMPORTABLE_DATASOURCES.find(({ id }) => id === kind);
  const { supportsDirectory, guide } = source?.importer ?? {};
  if (supportsDirectory !== true || !guide?.mainFile || guide.mainFile.pattern.test(name)) return undefined;
  return advise(
    `This is from ${source!.name}, under another name.`,
    `Call it “${guide.mainFile.name}” again, and drop the folder in which it is.`,
  );
}

const TABLES: readonly (readonly [header: RegExp, kind: string])[] = [
  [/^"?id"?,"?title"?,"?note"?,"?excerpt"?,"?url"?/i, "raindrop"],
  [/^"?Highlight"?,"?Book Title"?/i, "readwise"],
];

/**
 * Undefined when the beginning of a file doesn't tell more than its name. One that bears a name of an importer's own is left
 * to that importer, which says what is wrong with it. Only what several importers call the same has to be told apart here.
 */
export async function identify(name: string, head: Buffer): Promise<Proof | undefined> {
  const recordSet = sniffRecordSet(name, head);
  if (recordSet?.confidence === "certain") return { kind: recordSet.datasource };
  const extension = extname(name).toLowerCase();
  const beginning = head.toString("latin1", 0, 64);
  if (name === POSTS) return { kind: beginning.startsWith("window.YTD.") ? X_TWITTER.id : null };
  if (BOOKMARKS.test(beginning)) return { refusal: READ_FROM_BROWSER };
  // Pictures and films are no texts, and take long to be read as such.
  if (!TEXTS.includes(extension) && !MAILS.test(beginning)) return undefined;
  const text = head.toString("utf8").replace(/^\uFEFF/, "");
  switch (extension) {
    case ".json": {
      if (isListOfLinks(name) && text.includes("https://")) return { refusal: LINKS_ONLY };
      const content = await parseBeginning(text);
      const isKnownToBeNone = !isOwnName(name) && typeof content === "object" && content !== null;
      const proof = identifyRecords(content);
      const refusal = proof && "kind" in proof && proof.kind && explainRenamed(proof.kind, name);
      if (refusal) return { refusal };
      return proof ?? (isKnownToBeNone ? { kind: null } : undefined);
    }
    case ".csv": {
      const kind = TABLES.find(([header]) => header.test(text))?.[1];
      if (kind !== undefined) return { kind };
      return isOwnName(name) || mayBeRead(text) ? undefined : { kind: null };
    }
    case ".txt":
      return isTranscript(text) ? { kind: "otter" } : undefined;
    default:
      // Thunderbird and others keep their archives without any ending.
      return validateMboxContent(text).valid ? { kind: "mbox" } : undefined;
  }
}

export function identifyRecords(content: unknown): Proof | undefined {
  const [best] = [...scoreConversations(content), ...scoreTelegram(content)].toSorted(
    (one, other) => other.confidence - one.confidence,
  );
  if (best) return { kind: best.pluginId };
  return isRoamGraph(content) ? { refusal: ROAM_JSON } : undefined;
}

/** Whether a table has the columns that one of the importers of tables needs. */
function mayBeRead(table: string): boolean {
  // Spreadsheet programs save some in UTF-16.
  const [header = ""] = table.replaceAll("\0", "").split(/[\r\n]/, 1);
  return /\bHighlight\b/.test(header) || detectRaindropCsvHeaders(header).compatible;
}

async function parseBeginning(text: string): Promise<unknown> {
  const { parsePartialJson } = await import("ai");
  return (await parsePartialJson(text)).value;
}

function isRoamGraph(content: unknown): boolean {
  const pages = Array.isArray(content) ? content.slice(0, SAMPLE_SIZE) : [];
  const isPage = (page: unknown) =>
    isRecord(page) &&
    typeof page.title === "string" &&
    (Array.isArray(page.children) || "edit-time" in page || "create-time" in page);
  return pages.length > 0 && pages.every(isPage);
}
