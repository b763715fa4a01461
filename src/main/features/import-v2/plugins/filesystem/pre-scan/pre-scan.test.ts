/*
 * Checks the pre-scan against real folders in a temporary place, and the detection of cloud
 * folders against bare paths. The first test lays out one tree that touches most counters at once,
 * so a new file in it shifts several expected numbers. The others cover a walk that ends early and
 * a table of paths with a home folder passed in.
 */
import { statSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { tempFolder } from "../../../../../libs/testing/temp-folder.ts";
import { CancellationToken } from "../../../framework/cancellation-token.ts";
import { writeFiles } from "../../../framework/testing/write-files.ts";
import { detectCloudSyncProvider } from "./detect-cloud-sync-provider.ts";
import { preScan } from "./pre-scan.ts";

it("counts what a folder holds and what is left out", async () => {
  const root = tempFolder();
  // Twelve files with eleven endings: 0 and 11 both give `k0`, the rest give `k1` to `k10` once.
  const kinds = Object.fromEntries(
    Array.from({ length: 12 }, (_, index) => [`kinds/${index}.k${index % 11}`, "ab"]),
  );
  writeFiles(root, {
    ...kinds,
    "small/deep/er.txt": "abc",
    "top.txt": "",
    "Talk.key/Index.zip": "",
    ".letter.pdf.icloud": "",
    "node_modules/a.js": "",
    "own.bak": "",
    ".ssh/id": "",
  });
  const result = await preScan(root, { userExcludes: ["*.bak"] });
  // The 15 files are the twelve kinds, `er.txt`, `top.txt` and `Talk.key`, which counts as one
  // file and not as a folder. The 4 folders are the root, `kinds`, `small` and `small/deep`. With
  // `txt` and `key` there are 13 endings, 3 more than the list holds.
  expect(result).toMatchObject({
    truncated: false,
    totalEntries: 19,
    fileCount: 15,
    folderCount: 4,
    packageBundleCount: 1,
    maxDepth: 3,
    excludedHidden: 1,
    excludedNoise: 1,
    excludedBlacklisted: 1,
    excludedUserRule: 1,
    iCloudPlaceholderCount: 1,
    extensionOverflowCount: 3,
    cloudSync: { detected: false },
    topLevelFolders: [
      { relativePath: "kinds", fileCount: 12, folderCount: 1, sizeBytes: 24 },
      {
        relativePath: "small",
        fileCount: 1,
        folderCount: 2,
        sizeBytes: 3 + statSync(join(root, "small/deep")).size,
      },
    ],
  });
  // Equal counts are ordered by name, which puts `k0` before `txt`.
  expect(result.topExtensions.slice(0, 3)).toEqual([
    { extension: "k0", count: 2 },
    { extension: "txt", count: 2 },
    { extension: "k1", count: 1 },
  ]);
  expect(result.topExtensions).toHaveLength(10);
  // The root is itself an entry, so a ceiling of 1 ends the walk before anything inside is
  // counted.
  const ofRoot = { truncated: true, truncationReason: "ceiling-reached", totalEntries: 1, folderCount: 1 };
  expect(await preScan(root, { ceiling: 1 })).toMatchObject(ofRoot);
  // A folder that doesn't exist gives an empty result, not a truncated one.
  expect(await preScan(`${root}/gone`)).toMatchObject({ totalEntries: 0, truncated: false });
});

it("keeps what it has counted when the walk ends early", async () => {
  const cancellationToken = new CancellationToken();
  cancellationToken.cancel();
  expect(await preScan(tempFolder(), { cancellationToken })).toMatchObject({
    truncated: true,
    truncationReason: "walker-error",
    totalEntries: 0,
    walkErrorMessage: expect.stringContaining("cancelled"),
  });
});

// The columns are the path, the expected provider and whether the guess is marked uncertain. The
// last two rows only resemble a match: a name without a space before "Sync", and a home that
// merely begins with the same letters.
it.each([
  ["/home/ann/Library/Mobile Documents/com~apple~CloudDocs/a", "icloud", undefined],
  ["/home/ann/OneDrive - Acme/a", "onedrive", undefined],
  ["/data/OneDrive - Acme/a", "onedrive", true],
  ["/home/ann/Dropbox (Private)", "dropbox", undefined],
  ["/data/Dropbox (Private)", "dropbox", true],
  ["G:\\My Drive", "google-drive", undefined],
  ["/home/ann/Acme Sync", "unknown", true],
  ["/home/ann/Library/CloudStorage/OneDrive-Personal/a", "onedrive", undefined],
  ["/home/ann/Library/CloudStorage/GoogleDrive-ann/a", "google-drive", undefined],
  ["/home/ann/Library/CloudStorage/Box-Box/a", "unknown", true],
  ["/home/ann/AcmeSync", undefined, undefined],
  ["/home/annette/OneDrives", undefined, undefined],
])("knows that %s is synchronised by %s", (path, provider, uncertain) => {
  // The home folder is given, so that the outcome doesn't hang on who runs the test.
  const detection = detectCloudSyncProvider(path, "/home/ann");
  expect(detection).toMatchObject(provider ? { detected: true, provider } : { detected: false });
  expect("uncertain" in detection ? detection.uncertain : undefined).toBe(uncertain);
});
