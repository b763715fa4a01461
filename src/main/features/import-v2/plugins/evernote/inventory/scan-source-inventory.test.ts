/*
 * Runs the inventory scan on real files in a temporary folder and checks the reports that come
 * back. One small export is written under two names, so the expected sums are twice what it holds.
 * The cases cover a full scan, one cut short by the byte limit, and the two outcomes without
 * counts.
 */
import { join } from "node:path";
import { expect, it } from "vitest";
import type { ImportSource } from "../../../../../../../shared/imports/import-input.ts";
import { tempFolder } from "../../../../../libs/testing/temp-folder.ts";
import { createPluginContext } from "../../../framework/testing/run-plugin.ts";
import { writeFiles } from "../../../framework/testing/write-files.ts";
import { writeEnex } from "../testing/write-enex.ts";
import { scanSourceInventory } from "./scan-source-inventory.ts";

/**
 * Two tags, the second in capitals and with white space around its text. The note-attributes
 * element must not count as a note.
 */
const TAGGED = "<tag>Über</tag><TAG> b\n</TAG><note-attributes></note-attributes>";
/**
 * Both notes carry the same two tags, so the export holds 2 notes, 2 distinct tags and 2
 * attachments. Two such files make 4 of each.
 */
const EXPORT = writeEnex([
  { title: "a", fields: TAGGED, attachments: [{ bytes: "1", name: "a.png" }, { bytes: "2" }] },
  { title: "b", fields: TAGGED },
]);

function writeExports(): string {
  const folder = tempFolder();
  // The capitals in B.ENEX check that the folder scan ignores case. The folder "empty" does hold a
  // file, but no export.
  writeFiles(folder, { "exports/a.enex": EXPORT, "exports/B.ENEX": EXPORT, "empty/c.txt": "" });
  return folder;
}

async function scan(folder: string, source: ImportSource, maxBytesRead = 10_000) {
  const { context } = await createPluginContext(folder);
  return scanSourceInventory({ source }, { ...context, limits: { maxBytesRead } });
}

it("counts notes, tags and attachments of several exports", async () => {
  const folder = writeExports();
  const report = await scan(folder, { type: "directory", path: join(folder, "exports") });
  expect(report).toMatchObject({
    status: "complete",
    warnings: [],
    summary: "Kestrune sees 4 notes, 4 tags, and 4 attachments before import.",
    source: {
      label: "2 selected Evernote exports",
      identity: { fileCount: 2, sizeBytes: 2 * Buffer.byteLength(EXPORT) },
    },
    counts: [{ count: 4, confidence: "high" }, { count: 4 }, { categoryId: "evernote.resources", count: 4 }],
  });
  // The path of the source must not show up anywhere in the report.
  expect(JSON.stringify(report)).not.toContain(folder);
});

// "Ü" takes two bytes in UTF-8, so the first limit is meant to end inside it. By then one note has
// been opened, but its first tag is not closed: 1 note and 0 tags. The second limit reads nothing
// at all.
it.each([EXPORT.indexOf("Ü") + 1, 0])("says when it has seen only %i bytes", async (maxBytesRead) => {
  const folder = writeExports();
  // The size given here has no effect, because the scan asks the file system.
  const file = { type: "file", path: join(folder, "exports/a.enex"), name: "a.enex", size: 1 } as const;
  const report = await scan(folder, file, maxBytesRead);
  expect(report).toMatchObject({
    status: "partial",
    source: { label: "Selected Evernote export" },
    counts: [{ count: maxBytesRead === 0 ? 0 : 1, confidence: "low" }, { count: 0 }, { count: 0 }],
    warnings: [{ code: "SOURCE_INVENTORY_SCAN_TRUNCATED" }],
    limits: { maxBytesRead, truncated: true, limitReason: "byte_limit" },
  });
});

// A limit of 0 marks the case in which no scan took place; the failed one reports the limit it was
// given.
it.each([
  ["empty", "unavailable", "No ENEX files were available for source inventory scanning.", 0],
  ["gone", "failed", "Source inventory scan failed; import can still continue.", 10_000],
])("never fails, but says so: %s", async (name, status, summary, maxBytesRead) => {
  const folder = writeExports();
  const report = await scan(folder, { type: "directory", path: join(folder, name) });
  expect(report).toMatchObject({ status, summary, counts: [], limits: { maxBytesRead } });
});
