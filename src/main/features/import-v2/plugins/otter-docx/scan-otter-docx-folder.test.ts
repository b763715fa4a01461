import { join } from "node:path";
import { expect, it } from "vitest";
import { tempFolder } from "../../../../libs/testing/temp-folder.ts";
import { writeFiles } from "../../framework/testing/write-files.ts";
import { scanOtterDocxFolder } from "./scan-otter-docx-folder.ts";

async function scan(...paths: readonly string[]) {
  const folder = tempFolder();
  writeFiles(folder, Object.fromEntries(paths.map((path) => [path, "12"])));
  const { records, skippedFiles, totalSizeBytes } = await scanOtterDocxFolder(folder);
  const recordings = records.map(({ title, transcript, sidecars }) => [
    transcript.relativePath,
    title,
    Object.fromEntries(sidecars.map(({ name, role }) => [name, role])),
  ]);
  const skipped = skippedFiles.map(({ relativePath, reason }) => [relativePath, reason]);
  return { recordings, skipped, totalSizeBytes };
}

it("finds what belongs to each transcript", async () => {
  const found = await scan(
    "Sync.docx",
    "Sync.mp3",
    "Sync_takeaways.txt",
    "Sync notes.txt",
    "Sync.xyz",
    "Sync 2.xyz",
    "Sync monthly.docx",
    "Sync monthly-photo.png",
    "Synchrotron.pdf",
    "~$Sync.docx",
    ".DS_Store",
    "team/Sync.mp4",
    "team/odd.xyz",
  );
  expect(found).toEqual({
    recordings: [
      ["Sync monthly.docx", "Sync monthly", { "Sync monthly-photo.png": "image" }],
      [
        "Sync.docx",
        "Sync",
        {
          "Sync_takeaways.txt": "takeaways",
          "Sync.mp3": "audio",
          "Sync notes.txt": "document",
          "Sync 2.xyz": "other",
        },
      ],
    ],
    skipped: [
      ["Sync.xyz", "unsupported-file"],
      ["Synchrotron.pdf", "missing-transcript"],
      [join("team", "odd.xyz"), "unsupported-file"],
      [join("team", "Sync.mp4"), "missing-transcript"],
    ],
    totalSizeBytes: 22,
  });
});

it("takes each Word file for a meeting of its own, however often its name was downloaded", async () => {
  const { recordings } = await scan(
    "Sync_otter_ai.docx",
    "Sync_otter_ai (1).docx",
    "Sync slides.docx",
    "Sync (1).mp3",
    "Sync slides.pdf",
  );
  expect(recordings).toEqual([
    ["Sync slides.docx", "Sync slides", { "Sync slides.pdf": "document" }],
    ["Sync_otter_ai (1).docx", "Sync (1)", { "Sync (1).mp3": "audio" }],
    ["Sync_otter_ai.docx", "Sync", {}],
  ]);
});
