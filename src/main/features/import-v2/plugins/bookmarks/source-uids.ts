/*
 * Gives every root, folder and bookmark an identifier that is meant to survive a new import. A
 * first pass over all files counts the GUIDs, and a second names each node by its GUID if that
 * occurs once, or else by a hash of what describes it. The parsed trees are changed in place. Both
 * counters live for one call only, so naming the same trees again starts from nothing and gives
 * the same result.
 */
import { createHash } from "node:crypto";
import {
  type BookmarkFileName,
  type ChromiumBookmarkNode,
  type ChromiumParsedFile,
  type ChromiumRootNode,
  type UidStrategy,
  walkBelow,
} from "./chromium-bookmark-tree.ts";

/**
 * Matches lower case only, so text has to go through `normalizeChromiumGuid` first.
 */
const GUID = /^[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}$/;
const HASH_DIGITS = 32;

type Counts = Map<string, number>;

/**
 * Holds the file name, so like bookmarks in two files get different UIDs.
 */
const prefixOf = (sourceFile: BookmarkFileName): string => `chromium-bookmarks:${sourceFile}`;

export const buildSourceScopeUid = (sourceFile: BookmarkFileName): string =>
  `${prefixOf(sourceFile)}:source-scope`;

export const buildRootUid = (sourceFile: BookmarkFileName, rootName: string): string =>
  `${prefixOf(sourceFile)}:root:${rootName}`;

const buildGuidUid = (sourceFile: BookmarkFileName, guid: string): string =>
  `${prefixOf(sourceFile)}:guid:${guid}`;

/** Undefined for what is no GUID. */
export function normalizeChromiumGuid(guid: string | null): string | undefined {
  // Upper case or surrounding spaces don't make a different GUID. Null and blank text end up as
  // undefined.
  const normalized = guid?.trim().toLowerCase();
  return normalized && GUID.test(normalized) ? normalized : undefined;
}

/** Names all roots, folders and bookmarks of an import. A GUID names one only if no other in these files has it. */
export function assignSourceUids(files: readonly ChromiumParsedFile[]): void {
  // Has to be complete before the first node is named, since a GUID's second holder may stand in
  // the last file.
  const guidCounts = collectGuidCounts(files);
  const fallbackCounts: Counts = new Map();
  for (const root of files.flatMap(({ roots }) => roots)) {
    assignRootUid(root, guidCounts);
    assignNodeUids(root, guidCounts, fallbackCounts);
  }
}

function collectGuidCounts(files: readonly ChromiumParsedFile[]): Counts {
  const counts: Counts = new Map();
  // Roots and nodes share one count, so a folder with the GUID of a root makes it unusable for
  // both.
  const count = ({ guid }: { readonly guid: string | null }) => {
    const normalized = normalizeChromiumGuid(guid);
    if (normalized) counts.set(normalized, (counts.get(normalized) ?? 0) + 1);
  };
  for (const root of files.flatMap(({ roots }) => roots)) {
    count(root);
    for (const { node } of walkBelow(root)) count(node);
  }
  return counts;
}

function assignRootUid(root: ChromiumRootNode, guidCounts: Counts): void {
  const { sourceFile, rootName } = root;
  const guid = normalizeChromiumGuid(root.guid);
  // A root whose GUID is shared goes by its key in the file and is marked like one without a GUID.
  const isUnique = guid !== undefined && guidCounts.get(guid) === 1;
  root.sourceUid = isUnique ? buildGuidUid(sourceFile, guid) : buildRootUid(sourceFile, rootName);
  root.uidStrategy = isUnique ? "valid-guid" : "missing-guid-fallback";
}

function assignNodeUids(root: ChromiumRootNode, guidCounts: Counts, fallbackCounts: Counts): void {
  for (const { node } of walkBelow(root)) {
    const { uid, strategy } = resolveChromiumBookmarkSourceUid(node, guidCounts, fallbackCounts);
    node.sourceUid = uid;
    node.uidStrategy = strategy;
    // Replaces the list, so a note from an earlier naming doesn't pile up or outlive its cause.
    node.diagnostics = strategy === "valid-guid" ? [] : [describeFallback(node, strategy)];
  }
}

function resolveChromiumBookmarkSourceUid(
  node: ChromiumBookmarkNode,
  guidCounts: Counts,
  fallbackCounts: Counts,
): { readonly uid: string; readonly strategy: UidStrategy } {
  const guid = normalizeChromiumGuid(node.guid);
  if (guid && guidCounts.get(guid) === 1) {
    return { uid: buildGuidUid(node.sourceFile, guid), strategy: "valid-guid" };
  }
  const uid = buildFallbackUid(node);
  // Two folders "Same" each holding a link "d" give both links the same first hash. The one met
  // first keeps it, and the next is hashed again with repetition 1.
  const earlier = fallbackCounts.get(uid) ?? 0;
  fallbackCounts.set(uid, earlier + 1);
  // A well-formed GUID that gets here is shared, other non-empty text is invalid, and null or
  // empty counts as missing.
  return {
    uid: earlier === 0 ? uid : buildFallbackUid(node, earlier),
    strategy: guid
      ? "duplicate-guid-fallback"
      : node.guid
        ? "invalid-guid-fallback"
        : "missing-guid-fallback",
  };
}

/**
 * Stored blocks are known by it: neither the keys nor their order may change. Without ids, the same bookmark in two folders
 * of one name can be told apart only by its `repetition`.
 */
function buildFallbackUid(node: ChromiumBookmarkNode, repetition = 0): string {
  const { sourceFile, rootName, parentPath, type, id, title, siblingOccurrence } = node;
  // The raw address keeps null for a missing one, whereas `node.url` would give an empty string
  // and so another hash.
  const url = node.kind === "bookmark" ? node.raw.url : null;
  // The position is left out, so that moving a node among unlike siblings keeps its UID.
  // `repetition` appears only from 1 on, which leaves the hash of a first occurrence unchanged.
  const identity = JSON.stringify({
    sourceFile,
    rootName,
    parentPath,
    type,
    id,
    title,
    url,
    siblingOccurrence,
    ...(repetition > 0 && { repetition }),
  });
  const hash = createHash("sha256").update(identity).digest("hex");
  return `${prefixOf(sourceFile)}:fallback:${hash.slice(0, HASH_DIGITS)}`;
}

const describeFallback = (
  { sourceFile, rootName, folderPath, title }: ChromiumBookmarkNode,
  strategy: UidStrategy,
) => ({
  code: "FALLBACK_SOURCE_UID",
  message: `Source UID used ${strategy}.`,
  sourceFile,
  rootName,
  nodePath: [...folderPath, title].join("/"),
});
