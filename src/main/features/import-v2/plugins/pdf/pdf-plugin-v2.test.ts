import { cpSync, utimesSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { tempFolder } from "../../../../libs/testing/temp-folder.ts";
import type { PluginInput } from "../../framework/plugin-context.ts";
import { createPluginContext, runPlugin } from "../../framework/testing/run-plugin.ts";
import { writeFiles } from "../../framework/testing/write-files.ts";
import { createTestVault, importInThread } from "../../pipeline/testing/import-worker-run.ts";
import { textAt, tinyPdf } from "../../shared/pdf/testing/tiny-pdf.ts";
import { PdfPluginV2 } from "./pdf-plugin-v2.ts";

const OFFER = tinyPdf([textAt(50, 700, "We offer rye.") + textAt(50, 600, "It costs two."), ""]);
const SCAN = tinyPdf([""]);

async function importFiles(files: Readonly<Record<string, Uint8Array | string>>) {
  const folder = tempFolder();
  writeFiles(folder, files);
  const told = await createPluginContext(folder);
  const chosen = Object.keys(files).map((name) => ({
    path: join(folder, name),
    name: name.replace(/^.*\//, ""),
    size: files[name]!.length,
  }));
  const input = { importInput: { source: { type: "files", files: chosen } } } as unknown as PluginInput;
  const result = await new PdfPluginV2().execute(input, told.context);
  const roots = told.context.tempDb.all<{ source_uid: string }>(
    "SELECT source_uid FROM new_state WHERE container IS NULL ORDER BY id",
  );
  return { ...told, result, roots: roots.map(({ source_uid }) => source_uid) };
}

it("brings the text of a document page by page, and the document itself", async () => {
  const folder = tempFolder();
  const path = join(folder, "Offer.PDF");
  writeFileSync(path, OFFER);
  const { context } = await createPluginContext(folder);
  const { blocks, result } = await runPlugin(new PdfPluginV2(), path, context);
  expect(blocks.map(({ content }) => content)).toEqual(["Offer.pdf", "We offer rye. It costs two."]);
  const [root, paragraph] = blocks;
  const { sha256, resourceUri } = root!.metadata.processed_data;
  expect(root).toMatchObject({
    source_uid: "pdf:Offer.pdf",
    metadata: {
      component_entities: [
        { entity_type: "Pdf", entity_properties: { resource_uri: `res://${sha256}.pdf` } },
      ],
      processed_data: { textPageCount: 1, skippedPageCount: 1, wordCount: 6 },
    },
  });
  expect(paragraph).toMatchObject({
    container: "pdf:Offer.pdf",
    metadata: { processed_data: { blockType: "pdf_paragraph", sourceFileIndex: 0, sourcePages: [1] } },
  });
  expect(resourceUri).toBe(`res://${sha256}.pdf`);
  expect(result.resources!.count).toBe(1);
  expect(result.sourceArchive).toMatchObject({ type: "file", file: { name: "Offer.pdf", sourcePath: path } });
});

it("leaves out only the files that can't be read, and says why", async () => {
  const { roots, warnings, unread, result } = await importFiles({
    "a/offer.pdf": OFFER,
    "b/offer.pdf": OFFER,
    "scan.pdf": SCAN,
    "broken.pdf": "%PDF-",
    "x.txt": "",
  });
  expect(roots).toHaveLength(2);
  expect(warnings.map(({ code }) => code)).toEqual([
    "PDF_NON_PDF_FILES_SKIPPED",
    "PDF_TEXT_LAYER_MISSING",
    "PDF_PARSE_FAILED",
  ]);
  expect(unread).toEqual([{ uid: "pdf:scan.pdf" }, { uid: "pdf:broken.pdf" }]);
  expect(result.metadata).toMatchObject({ filesProcessed: 2, filesSkipped: 1, filesFailed: 1 });
});

it("keeps a document whose letters nobody knows, and says so", async () => {
  const { roots, warnings, result } = await importFiles({
    "coded.pdf": tinyPdf([textAt(50, 700, "\\001\\002\\003")]),
  });
  expect(roots).toEqual(["pdf:coded.pdf"]);
  expect(result.resources!.count).toBe(1);
  expect(warnings).toMatchObject([
    {
      message: "Part of “coded.pdf” can’t be read: its font doesn’t say which letters it shows.",
      leftOut: { texts: 1 },
    },
  ]);
});

it.each([
  [
    { "scan.pdf": SCAN },
    /^No selected PDFs contained extractable text to import\. scan\.pdf appears to be scanned/,
  ],
  [{ "broken.pdf": "%PDF-" }, /^PDF import failed before text extraction\. broken\.pdf: /],
  [{ "notes.txt": "" }, /^No PDF files found to process$/],
])("refuses a choice without any document that has text", async (files, message) => {
  await expect(importFiles(files)).rejects.toThrow(message);
});

it("finds nothing new in a document that lies elsewhere now, and is as old as before", async () => {
  const vault = await createTestVault();
  const path = join(vault.folder, "offer.pdf");
  writeFileSync(path, OFFER);
  const { datastoreGuid, statistics } = await importInThread(vault, "pdf", path);
  expect(statistics.activity).toMatchObject({ blocksAdded: 2 });
  const readBlocks = () => vault.client.db.all("SELECT ctime, mtime, metadata FROM block ORDER BY _id");
  const before = readBlocks();
  const copy = join(vault.folder, "copies/offer.pdf");
  cpSync(path, copy);
  utimesSync(copy, 1, 1);
  const again = await importInThread(vault, "pdf", copy, datastoreGuid);
  expect(again.statistics.activity).toMatchObject({ blocksAdded: 0, blocksModified: 0, blocksDeleted: 0 });
  expect(readBlocks()).toEqual(before);
});
