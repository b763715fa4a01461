import type { ChromiumFileStatus } from "./bookmark-file-snapshots.ts";
import { type ChromiumBookmarkNode, type ChromiumDiagnostic, walkBelow } from "./chromium-bookmark-tree.ts";
import type { ChromiumImportStats } from "./chromium-import-stats.ts";
import type { ChromiumProfileMetadata } from "./chromium-profile.ts";
import { deriveUrlProperties } from "./derive-url-properties.ts";
import type { LoadedBookmarks } from "./loaded-bookmarks.ts";

interface AnalyzedImport {
  readonly loadedData: LoadedBookmarks | undefined;
  readonly profile: ChromiumProfileMetadata | undefined;
  readonly fileStatuses: readonly ChromiumFileStatus[];
  readonly encryptedFiles: readonly ChromiumFileStatus[];
  readonly diagnostics: readonly ChromiumDiagnostic[];
  readonly stats: ChromiumImportStats;
}

export type ChromiumBookmarksAnalysis = ReturnType<typeof analyzeChromiumBookmarks>;

/** What the source held and became. The report of the import compares it with the stored blocks. */
export function analyzeChromiumBookmarks(run: AnalyzedImport) {
  const { loadedData, fileStatuses, encryptedFiles, stats } = run;
  const { urlCount, invalidUrlCount, edgeCount, maxDepth, ...dates } = analyzeLoadedTree(loadedData);
  const diagnostics = run.diagnostics.length > 0 ? run.diagnostics : (loadedData?.diagnostics ?? []);
  const { sourceScopeCount, rootCount, folderCount, bookmarkCount, blockCount, emptyFolderCount } = stats;
  return {
    version: 1,
    datasource: "chromium-bookmarks",
    profile: run.profile ?? loadedData?.profile ?? { profilePath: "" },
    files: {
      selectedFileCount: fileStatuses.filter(({ status }) => status !== "missing").length,
      parsedFileCount: stats.filesParsed,
      encryptedUnsupportedCount: encryptedFiles.length,
      totalBytesParsed: importableFilesOf(loadedData).reduce(
        (sum, { snapshot }) => sum + snapshot.sizeBytes,
        0,
      ),
      statuses: mergeStatusRecords(fileStatuses, encryptedFiles),
    },
    tree: { sourceScopeCount, rootCount, folderCount, bookmarkCount, blockCount, emptyFolderCount },
    urls: { urlCount, invalidUrlCount },
    dates,
    hierarchy: {
      edgeCount: blockCount > 0 ? Math.max(0, blockCount - sourceScopeCount) : edgeCount,
      maxDepth,
    },
    identity: { uidStrategies: { ...stats.uidStrategies } },
    diagnostics: { count: diagnostics.length, codeCounts: countCodes(diagnostics) },
  };
}

const createCounts = () => ({
  urlCount: 0,
  invalidUrlCount: 0,
  edgeCount: 0,
  maxDepth: 0,
  dateAddedCount: 0,
  dateModifiedCount: 0,
  dateLastUsedCount: 0,
});

function analyzeLoadedTree(loadedData: LoadedBookmarks | undefined) {
  const counts = createCounts();
  for (const root of importableFilesOf(loadedData).flatMap(({ parsed }) => parsed.roots)) {
    counts.edgeCount += 1;
    for (const { node } of walkBelow(root)) visitNode(node, counts);
  }
  return counts;
}

function visitNode(node: ChromiumBookmarkNode, counts: ReturnType<typeof createCounts>): void {
  counts.edgeCount += 1;
  counts.maxDepth = Math.max(counts.maxDepth, node.depth);
  if (node.kind === "folder") return;
  counts.urlCount += 1;
  counts.invalidUrlCount += Number(!deriveUrlProperties(node.url).valid);
  counts.dateAddedCount += Number(node.dateAdded !== undefined);
  counts.dateModifiedCount += Number(node.dateModified !== undefined);
  counts.dateLastUsedCount += Number(node.dateLastUsed !== undefined);
}

const importableFilesOf = (loadedData: LoadedBookmarks | undefined) =>
  loadedData?.files.filter(({ importable }) => importable) ?? [];

/** Each file once. */
function mergeStatusRecords(
  fileStatuses: readonly ChromiumFileStatus[],
  encryptedFiles: readonly ChromiumFileStatus[],
): ChromiumFileStatus[] {
  const known = new Set(fileStatuses.map(({ path, fileName }) => path ?? fileName));
  return [...fileStatuses, ...encryptedFiles.filter(({ path, fileName }) => !known.has(path ?? fileName))];
}

function countCodes(diagnostics: readonly ChromiumDiagnostic[]): Record<string, number> {
  const counts: Record<string, number> = {};
  for (const { code } of diagnostics) counts[code] = (counts[code] ?? 0) + 1;
  return counts;
}
