/*
 * Turns the text of a Chromium bookmark file into a tree of roots, folders and bookmarks, with
 * diagnostics for what was left out. The text is parsed and checked first, then each root is read
 * and `parseChildren` and `parseNode` call each other down through the folders. A `Place` carries
 * the path and depth along, and one diagnostics array is shared by the whole descent. UIDs come
 * last, since they depend on which GUIDs occur in the finished tree.
 */
import { isRecord, type PlainRecord } from "../../../../../../shared/values.ts";
import { messageOf } from "../../../../libs/message-of.ts";
import { chromeTimeToDate } from "./chrome-time-to-date.ts";
import type {
  BookmarkFileName,
  ChromiumBookmarkNode,
  ChromiumDiagnostic,
  ChromiumFileEvidence,
  ChromiumParsedFile,
  ChromiumRawEvidence,
  ChromiumRootNode,
} from "./chromium-bookmark-tree.ts";
import { assignSourceUids, buildRootUid } from "./source-uids.ts";

/** The roots of every browser, in the order in which it shows them. */
const ROOT_DISPLAY_NAMES: ReadonlyMap<string, string> = new Map([
  ["bookmark_bar", "Bookmarks bar"],
  ["other", "Other bookmarks"],
  ["synced", "Mobile bookmarks"],
]);

/** Where a list of nodes stands. */
interface Place {
  readonly sourceFile: BookmarkFileName;
  readonly rootName: string;
  /**
   * 1 for the direct children of a root, one more for each folder below.
   */
  readonly depth: number;
  /**
   * Titles from the root down to the folder that holds the list, the root's own included.
   */
  readonly folderPath: readonly string[];
  /**
   * Spreading a place copies only the reference, so unknown types at any depth end up in the
   * file's own list.
   */
  readonly diagnostics: ChromiumDiagnostic[];
}

/** Never fails: what can't be read is told in the diagnostics. */
export function parseChromiumBookmarkFile(sourceFile: BookmarkFileName, text: string): ChromiumParsedFile {
  const refuse = (code: string, message: string, evidence: ChromiumFileEvidence = { sourceFile }) => ({
    sourceFile,
    evidence,
    roots: [],
    diagnostics: [{ code, message, sourceFile }],
  });
  let document: unknown;
  try {
    document = JSON.parse(text);
  } catch (error) {
    return refuse("MALFORMED_JSON", messageOf(error));
  }
  if (!isRecord(document)) {
    return refuse("INVALID_BOOKMARK_DOCUMENT", "Chromium bookmark file was not a JSON object.");
  }
  // Read before the roots are checked, so that a file without roots still reports its version and
  // checksums.
  const evidence = readFileEvidence(sourceFile, document);
  if (!isRecord(document.roots)) {
    return refuse("MISSING_ROOTS", "Chromium bookmark file did not contain a roots object.", evidence);
  }
  const diagnostics: ChromiumDiagnostic[] = [];
  // A root that is no object is read as an empty one and keeps its place among the others.
  const roots = orderedRootEntries(document.roots).map(([rootName, value], position) =>
    parseRoot(isRecord(value) ? value : {}, { sourceFile, rootName, diagnostics }, position),
  );
  const file = { sourceFile, evidence, roots, diagnostics };
  // Counts GUIDs within this file alone. An import of several files has to call it again with all
  // of them, which overwrites what is set here.
  assignSourceUids([file]);
  return file;
}

function readFileEvidence(sourceFile: BookmarkFileName, document: PlainRecord): ChromiumFileEvidence {
  const { version, checksum, checksum_sha256 } = document;
  // Spreading `false` adds nothing, so a field that is absent or of the wrong type leaves no key
  // behind.
  return {
    sourceFile,
    ...(typeof version === "number" && { version }),
    ...(typeof checksum === "string" && { checksum }),
    ...(typeof checksum_sha256 === "string" && { checksum_sha256 }),
  };
}

/** The standard ones keep their places when a browser adds others. */
function orderedRootEntries(roots: PlainRecord): [string, unknown][] {
  // Keys in the order trash, synced, other, bookmark_bar come out as bookmark_bar, other, synced,
  // trash.
  const standard = [...ROOT_DISPLAY_NAMES.keys()].filter((name) => Object.hasOwn(roots, name));
  const others = Object.keys(roots).filter((name) => !ROOT_DISPLAY_NAMES.has(name));
  return [...standard, ...others].map((name) => [name, roots[name]]);
}

function parseRoot(
  value: PlainRecord,
  origin: Pick<Place, "sourceFile" | "rootName" | "diagnostics">,
  position: number,
): ChromiumRootNode {
  const { sourceFile, rootName } = origin;
  const raw = rawEvidence(value);
  // With `||` an empty name also gives way to the display name, and an unknown root falls back to
  // its key. Nodes below a root keep an empty title instead.
  const title = raw.name || ROOT_DISPLAY_NAMES.get(rootName) || rootName;
  return {
    sourceFile,
    rootName,
    id: raw.id,
    guid: raw.guid,
    title,
    position,
    raw,
    dateAdded: chromeTimeToDate(raw.date_added),
    dateModified: chromeTimeToDate(raw.date_modified),
    sourceUid: buildRootUid(sourceFile, rootName),
    uidStrategy: "missing-guid-fallback",
    diagnostics: [],
    children: parseChildren(value.children, { ...origin, depth: 1, folderPath: [title] }),
  };
}

function parseChildren(list: unknown, place: Place): ChromiumBookmarkNode[] {
  if (!Array.isArray(list)) return [];
  // Starts afresh for each list, so equal bookmarks in different folders don't count as siblings.
  const occurrences = new Map<string, number>();
  const nodes: ChromiumBookmarkNode[] = [];
  // The position is the index in the raw list, so skipped entries leave gaps: with two of them in
  // front, the first node gets 2.
  for (const [position, entry] of list.entries()) {
    if (!isRecord(entry)) continue;
    const { type } = entry;
    if (type !== "folder" && type !== "url") {
      place.diagnostics.push(describeUnknownType(type, place));
      continue;
    }
    const raw = rawEvidence(entry);
    // Two links "b" with the same address share a key and get occurrences 0 and 1. Counting by key
    // rather than by position keeps these numbers when an unlike sibling is added in front.
    const key = [type, raw.name ?? "", (type === "url" && raw.url) || ""].join(":");
    const siblingOccurrence = occurrences.get(key) ?? 0;
    occurrences.set(key, siblingOccurrence + 1);
    nodes.push(parseNode(entry, type, raw, { position, siblingOccurrence }, place));
  }
  return nodes;
}

function parseNode(
  entry: PlainRecord,
  type: ChromiumBookmarkNode["type"],
  raw: ChromiumRawEvidence,
  order: Pick<ChromiumBookmarkNode, "position" | "siblingOccurrence">,
  place: Place,
): ChromiumBookmarkNode {
  const { sourceFile, rootName, depth, folderPath } = place;
  const title = raw.name ?? "";
  // `sourceUid` and `uidStrategy` only hold the place here; `assignSourceUids` sets both once the
  // tree is complete.
  const common = {
    sourceFile,
    rootName,
    id: raw.id,
    guid: raw.guid,
    title,
    ...order,
    depth,
    folderPath,
    parentPath: folderPath,
    raw,
    dateAdded: chromeTimeToDate(raw.date_added),
    sourceUid: "",
    uidStrategy: "missing-guid-fallback" as const,
    diagnostics: [],
  };
  if (type === "url") {
    // Only bookmarks read a time of last use and only folders a time of change; the other field is
    // set to undefined so that both kinds have the same shape.
    const dateLastUsed = chromeTimeToDate(raw.date_last_used);
    return { kind: "bookmark", type, ...common, url: raw.url ?? "", dateModified: undefined, dateLastUsed };
  }
  // For a folder "In" directly under the bar this gives depth 2 and the path "Bookmarks bar",
  // "In".
  const below = { ...place, depth: depth + 1, folderPath: [...folderPath, title] };
  return {
    kind: "folder",
    type,
    ...common,
    dateLastUsed: undefined,
    dateModified: chromeTimeToDate(raw.date_modified),
    children: parseChildren(entry.children, below),
  };
}

/**
 * Fields of the wrong type become null, so later steps need no type checks of their own. Times
 * stay as the string or number found, and are converted elsewhere.
 */
function rawEvidence(value: PlainRecord): ChromiumRawEvidence {
  const textOf = (field: string) => {
    const text = value[field];
    return typeof text === "string" ? text : null;
  };
  const timeOf = (field: string) => {
    const time = value[field];
    return typeof time === "string" || typeof time === "number" ? time : null;
  };
  return {
    type: textOf("type"),
    id: textOf("id"),
    guid: textOf("guid"),
    name: textOf("name"),
    url: textOf("url"),
    date_added: timeOf("date_added"),
    date_modified: timeOf("date_modified"),
    date_last_used: timeOf("date_last_used"),
    meta_info: isRecord(value.meta_info) ? onlyPrimitives(value.meta_info) : {},
  };
}

/**
 * Drops null too, because its `typeof` is "object".
 */
const onlyPrimitives = (record: PlainRecord): PlainRecord =>
  Object.fromEntries(Object.entries(record).filter(([, value]) => typeof value !== "object"));

/**
 * An object is named only by its kind: turning one from the file into text could throw, for
 * example when its `toString` is a number.
 */
const describeUnknownType = (type: unknown, { sourceFile, rootName, folderPath }: Place) => ({
  code: "UNKNOWN_NODE_TYPE",
  message: `Unsupported Chromium bookmark node type: ${typeof type === "object" ? "object" : type}`,
  sourceFile,
  rootName,
  nodePath: folderPath.join("/"),
});
