import { mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import type { ExportInput } from "../pipeline/export-input.ts";
import type { FormatRenderingResult } from "../pipeline/stage-metadata.ts";
import { DATASTORE, openExport } from "../testing/open-export.ts";
import { CsvPackageBuilder } from "./csv-package-builder.ts";
import { MarkdownPackageBuilder } from "./markdown-package-builder.ts";
import { PackageBuilderRegistry } from "./package-builder-registry.ts";
import { PackagingStage } from "./packaging-stage.ts";

const PICTURE = `${"ab".repeat(32)}.png`;
const LOST = `${"cd".repeat(32)}.png`;

const builders = new PackageBuilderRegistry();
builders.register(new CsvPackageBuilder());
builders.register(new MarkdownPackageBuilder());
const stage = new PackagingStage(builders, "1.2.3");

/** Files that later stages have rendered; null for one that can't be found any more. */
async function renderFiles(files: Readonly<Record<string, string | null>>, input: Partial<ExportInput> = {}) {
  const { context, folder } = await openExport(input);
  mkdirSync(context.renderDir);
  for (const [name, text] of Object.entries(files)) {
    if (text !== null) writeFileSync(join(context.renderDir, name), text);
  }
  const renderedFiles = Object.keys(files);
  const provide = (rendering: Partial<FormatRenderingResult> = {}) =>
    context.provide("formatRendering", {
      ...{ filesCreated: renderedFiles.length, totalBytes: 0, treesProcessed: 0, renderedFiles },
      ...rendering,
    });
  provide();
  const trees = { totalBlocks: 7, rootCount: renderedFiles.length, maxTreeDepth: 1 };
  context.provide("sourceSelection", { ...trees, sourceFormat: "roam", datastoreId: DATASTORE });
  context.provide("finalization", { exportId: "export-1", completedAt: 0, qualityScore: 90 });
  return { context, folder, provide };
}

it("puts documents with their pictures into a new folder, and describes it", async () => {
  const text = `![a](resources/${PICTURE}) ![b](resources/${LOST})`;
  const { context, folder, provide } = await renderFiles({ "a.md": text, "lost.md": null, "b.md": "é" });
  const artifact = { rootBlockIds: [1], templateId: "document", blockCount: 1, notes: [] };
  const artifacts = ["a.md", "lost.md", "b.md"].map((filename) => ({ ...artifact, filename }));
  const summary = { profile: "plain", artifactLayout: "per-root", selectionType: "datastore" } as const;
  const templates = [{ id: "document", artifactCount: 3 }];
  provide({ markdownProjection: { ...summary, artifacts, templates, lossinessNotes: [] } });
  const texts = { annotations_text: null, annotations_blocks: null, annotations_marks: null, metadata: null };
  const place = { container: null, sequence: 0, ctime: null, mtime: null };
  const block = { _id: 1, source_uid: "a", content: `res://${PICTURE}`, ...place, ...texts };
  await context.tempDb.insertSourceBlocksBatch([block]);
  const stored = join(folder, "datastores", DATASTORE, "events/1/resources");
  mkdirSync(stored, { recursive: true });
  writeFileSync(join(stored, PICTURE), "pixels");
  const earlier = join(context.outputDir, "Notes");
  mkdirSync(earlier, { recursive: true });

  await stage.execute(context);

  const packageDir = join(context.outputDir, "Notes-2");
  expect(context.require("packaging")).toMatchObject({ skipped: false, packageDir, files: ["a.md", "b.md"] });
  expect(readdirSync(earlier)).toEqual([]);
  expect(readFileSync(join(packageDir, "resources", PICTURE), "utf8")).toBe("pixels");
  const sidecarText = readFileSync(join(packageDir, "_package.json"), "utf8");
  const sidecar = JSON.parse(sidecarText);
  const { totalSizeBytes } = sidecar.package;
  expect(sidecar).toMatchObject({
    ...{ kestruneVersion: "1.2.3", qualityScore: 90 },
    datastore: { name: "Notes", guid: DATASTORE, sourceFormat: "roam", blockCount: 7 },
    package: { files: ["a.md", "b.md", "_package.json"] },
    projection: { templates: [{ id: "document", artifactCount: 2 }] },
  });
  expect(totalSizeBytes).toBe(text.length + 2 + sidecarText.length - String(totalSizeBytes).length + 1);
  expect(context.warnings).toMatchObject([
    { code: "RESOURCES_MISSING", details: { filenames: [LOST] } },
    { code: "PROJECTION_ARTIFACT_NOT_PACKAGED", details: { filenames: ["lost.md"] } },
  ]);
});

it("lays the files of other formats into the output folder, but never over others", async () => {
  const { context } = await renderFiles({ "a.html": "new", "b.html": "new" }, { targetFormat: "html" });
  await stage.execute(context);
  expect(readdirSync(context.outputDir)).toEqual(["a.html", "b.html"]);
  writeFileSync(join(context.outputDir, "b.html"), "mine");
  await stage.execute(context);
  expect(readFileSync(join(context.outputDir, "b.html"), "utf8")).toBe("mine");
  expect(readdirSync(join(context.outputDir, "Notes"))).toEqual(["a.html", "b.html"]);
});

it.each(["markdown", "html"])("fails when no %s file arrives", async (targetFormat) => {
  const options = { includeMetadata: true };
  const { context } = await renderFiles({ "lost.md": null }, { targetFormat, options });
  mkdirSync(context.outputDir);
  writeFileSync(join(context.outputDir, "_export_manifest.json"), "{}");
  await expect(stage.execute(context)).rejects.toMatchObject({
    ...{ code: "PACKAGING_FAILED", details: { fatal: true } },
  });
  expect(readdirSync(context.outputDir)).not.toContain("_export_manifest.json");
});

it("fails when the output folder can't be created", async () => {
  const { context } = await renderFiles({ "a.md": "text" });
  writeFileSync(context.outputDir, "a file where the folder should be");
  await expect(stage.execute(context)).rejects.toMatchObject({ details: { fatal: true } });
});
