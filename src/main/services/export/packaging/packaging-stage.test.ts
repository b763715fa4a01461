/*
 * Runs the packaging stage on real folders, then looks at what lies in the output folder and what
 * the context holds. `renderFiles` writes the rendered files and provides the results of earlier
 * stages, so that a test can go straight to `stage.execute`. Markdown gets a package folder of its
 * own, while html goes directly into the output folder unless something is in the way there.
 * `failAtPicture` prepares exports that break off, and one test uses `PackageFolder` without the
 * stage.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { expect, it, vi } from "vitest";
import type { ExportInput } from "../pipeline/export-input.ts";
import type { FormatRenderingResult } from "../pipeline/stage-metadata.ts";
import { DATASTORE, openExport } from "../testing/open-export.ts";
import { CsvPackageBuilder } from "./csv-package-builder.ts";
import { MarkdownPackageBuilder } from "./markdown-package-builder.ts";
import { PackageBuilderRegistry } from "./package-builder-registry.ts";
import { PackageFolder } from "./package-folder.ts";
import { PackagingStage } from "./packaging-stage.ts";

/**
 * Stored names of 64 hexadecimal digits, as long as a SHA-256 hash. Tests that need `PICTURE`
 * write it into the vault; `LOST` is never written, so it can't be found.
 */
const PICTURE = `${"ab".repeat(32)}.png`;
const LOST = `${"cd".repeat(32)}.png`;

const builders = new PackageBuilderRegistry();
builders.register(new CsvPackageBuilder());
builders.register(new MarkdownPackageBuilder());
const stage = new PackagingStage(builders, "1.2.3");

/** Files that later stages have rendered; null for one that can't be found any more. */
async function renderFiles(files: Readonly<Record<string, string | null>>, input: Partial<ExportInput> = {}) {
  const { cancellationToken, context, folder } = await openExport(input);
  mkdirSync(context.renderDir);
  for (const [name, text] of Object.entries(files)) {
    const path = join(context.renderDir, name);
    mkdirSync(dirname(path), { recursive: true });
    // The name of a file with null still gets into `renderedFiles`, so the stage expects a file
    // that is not there.
    if (text !== null) writeFileSync(path, text);
  }
  const renderedFiles = Object.keys(files);
  // Called below with the defaults. A test can call it again before the stage runs, to put a
  // projection in their place.
  const provide = (rendering: Partial<FormatRenderingResult> = {}) =>
    context.provide("formatRendering", {
      filesCreated: renderedFiles.length,
      totalBytes: 0,
      treesProcessed: 0,
      renderedFiles,
      ...rendering,
    });
  provide();
  const trees = { totalBlocks: 7, rootCount: renderedFiles.length, maxTreeDepth: 1 };
  context.provide("sourceSelection", { ...trees, sourceFormat: "roam", datastoreId: DATASTORE });
  context.provide("finalization", { exportId: "export-1", completedAt: 0, qualityScore: 90 });
  return { cancellationToken, context, folder, provide };
}

it("puts documents with their pictures into a new folder, and describes it", async () => {
  const text = "![a](resources/sea.png) ![b](resources/lost.png)";
  const { context, folder, provide } = await renderFiles({ "a.md": text, "lost.md": null, "b.md": "é" });
  const artifact = { rootBlockIds: [1], templateId: "document", blockCount: 1, notes: [] };
  // `lost.md` is among the artifacts too, so the projection starts with 3 documents. The sidecar
  // has to say 2, as one never arrives.
  const artifacts = ["a.md", "lost.md", "b.md"].map((filename) => ({ ...artifact, filename }));
  const summary = { profile: "plain", artifactLayout: "per-root", selectionType: "datastore" } as const;
  const templates = [{ id: "document", artifactCount: 3 }];
  provide({ markdownProjection: { ...summary, artifacts, templates, lossinessNotes: [] } });
  // Three pairs of stored name and path. `LOST` has two places, yet the warning counts it as one
  // missing file.
  const places = [PICTURE, "resources/sea.png", LOST, "resources/lost.png", LOST, "lost.png"];
  context.tempDb.execute("INSERT INTO file_places (name, path) VALUES (?, ?), (?, ?), (?, ?)", places);
  const stored = join(folder, "datastores", DATASTORE, "events/1/resources");
  mkdirSync(stored, { recursive: true });
  writeFileSync(join(stored, PICTURE), "pixels");
  // Takes the name that the package would get. Numbers begin at 2, so the new folder becomes
  // `Notes-2`, and this one has to stay empty.
  const earlier = join(context.outputDir, "Notes");
  mkdirSync(earlier);

  await stage.execute(context);

  const packageDir = join(context.outputDir, "Notes-2");
  // The stage's result lists the documents alone, whereas the list in the sidecar also names the
  // sidecar itself.
  expect(context.require("packaging")).toMatchObject({ skipped: false, packageDir, files: ["a.md", "b.md"] });
  expect(readdirSync(earlier)).toEqual([]);
  expect(readFileSync(join(packageDir, "resources/sea.png"), "utf8")).toBe("pixels");
  const sidecarText = readFileSync(join(packageDir, "_package.json"), "utf8");
  const sidecar = JSON.parse(sidecarText);
  const { totalSizeBytes } = sidecar.package;
  expect(sidecar).toMatchObject({
    kestruneVersion: "1.2.3",
    qualityScore: 90,
    datastore: { name: "Notes", guid: DATASTORE, sourceFormat: "roam", blockCount: 7 },
    package: { files: ["a.md", "b.md", "_package.json"] },
    projection: { templates: [{ id: "document", artifactCount: 2 }] },
  });
  const filesBytes = text.length + Buffer.byteLength("é") + "pixels".length;
  // The sidecar counts its own text as long as it is with a size of 0, which has one digit. The
  // text on disk holds the real total instead, so that number's digits are taken off and 1 is
  // added: with a total of three digits the file is 2 bytes longer than what was counted.
  expect(totalSizeBytes).toBe(filesBytes + sidecarText.length - String(totalSizeBytes).length + 1);
  expect(context.warnings).toMatchObject([
    { code: "RESOURCES_MISSING", details: { missing: 1, filenames: ["lost.png"] } },
    { code: "PROJECTION_ARTIFACT_NOT_PACKAGED", details: { filenames: ["lost.md"] } },
  ]);
});

it("lays the files of other formats into the output folder, but never over others", async () => {
  const { context } = await renderFiles({ "a.html": "new", "b.html": "new" }, { targetFormat: "html" });
  await stage.execute(context);
  expect(readdirSync(context.outputDir)).toEqual(["a.html", "b.html"]);
  // Now both names are taken, `a.html` by the first run. One such name is enough to send all files
  // into `Notes`, not just the one concerned.
  writeFileSync(join(context.outputDir, "b.html"), "mine");
  // The second run needs the same rendered files, so the first must have left them where they
  // were.
  await stage.execute(context);
  expect(readFileSync(join(context.outputDir, "b.html"), "utf8")).toBe("mine");
  expect(readdirSync(join(context.outputDir, "Notes"))).toEqual(["a.html", "b.html"]);
});

it("gets a folder of its own where a file is called like a folder that it needs", async () => {
  const { context } = await renderFiles({ "trips/a.html": "new" }, { targetFormat: "html" });
  // A file holds the name that `trips/a.html` needs for its folder. Looking only for
  // `trips/a.html` would not show this, as that path doesn't exist.
  writeFileSync(join(context.outputDir, "trips"), "mine");
  await stage.execute(context);
  expect(readdirSync(context.outputDir)).toEqual(["Notes", "trips"]);
  expect(readdirSync(join(context.outputDir, "Notes"))).toEqual(["trips"]);
});

it("brings each file itself, also where another export has left the same", async () => {
  const { context } = await renderFiles({ "a.html": "new" }, { targetFormat: "html" });
  const stored = join(context.executionContext.vaultPath, "datastores", DATASTORE, "events/1/resources");
  mkdirSync(stored, { recursive: true });
  writeFileSync(join(stored, PICTURE), "pixels");
  context.tempDb.execute("INSERT INTO file_places (name, path) VALUES (?, 'resources/sea.png')", [PICTURE]);
  const place = join(context.outputDir, "resources/sea.png");
  mkdirSync(dirname(place));
  // The same bytes as in the vault. The export still doesn't count this file as its own, but goes
  // into `Notes` and brings another copy.
  writeFileSync(place, "pixels");
  await stage.execute(context);
  expect(readdirSync(context.outputDir)).toEqual(["Notes", "resources"]);
  expect(readFileSync(join(context.outputDir, "Notes/resources/sea.png"), "utf8")).toBe("pixels");
});

it("leaves nothing in an inbox itself, which would take it in", async () => {
  const options = { includeMetadata: true };
  // The output folder is empty here, so html files would go straight into it. `isIntoInbox` is
  // what demands a folder, and the manifest has to go in there as well.
  const rendered = await renderFiles(
    { "a.enex": "new" },
    { targetFormat: "enex", options, isIntoInbox: true },
  );
  const { outputDir } = rendered.context;
  await stage.execute(rendered.context);
  expect(readdirSync(outputDir)).toEqual(["Notes"]);
  expect(readdirSync(join(outputDir, "Notes"))).toEqual(["_export_manifest.json", "a.enex"]);
});

it("describes an export when its files are there, and what they lack", async () => {
  const { context } = await renderFiles({ "a.md": "text" }, { options: { includeMetadata: true } });
  const loss = { transformation_id: null, loss_type: "relationship", created_at: 0 };
  await context.tempDb.recordLossesBatch([
    {
      ...loss,
      loss_id: "a",
      block_id: null,
      reference_id: null,
      loss_category: "unresolved_reference",
      loss_description: 'To "b", c',
      is_recoverable: true,
      recovery_method: null,
    },
    {
      ...loss,
      loss_id: "b",
      block_id: null,
      reference_id: "r",
      loss_category: "unresolved_reference",
      loss_description: "d",
      is_recoverable: false,
      recovery_method: "m",
    },
  ]);
  await stage.execute(context);
  // The manifest and the loss report lie in the output folder itself, beside the package folder.
  const read = (name: string) => readFileSync(join(context.outputDir, name), "utf8");
  expect(JSON.parse(read("_export_manifest.json"))).toMatchObject({
    source: { format: "roam" },
    statistics: { filesCreated: 1 },
    quality: { qualityScore: 90 },
  });
  // Only the field with a comma and quotes is quoted, and its inner quotes are doubled. Null
  // becomes an empty field. The last empty entry comes from the line break at the end of the file.
  expect(read("_loss_report.csv").split("\n")).toEqual([
    "loss_id,block_id,reference_id,loss_type,loss_category,description,is_recoverable,recovery_method",
    'a,,,relationship,unresolved_reference,"To ""b"", c",true,',
    "b,,r,relationship,unresolved_reference,d,false,m",
    "",
  ]);
});

// The second value is what stays besides the earlier manifest. A markdown folder may remain,
// because its name says that it is incomplete; html has no such mark and leaves nothing.
it.each([
  ["markdown", ["Notes (incomplete)"]],
  ["html", []],
])(
  "leaves the description of an earlier export alone when no %s file arrives",
  async (targetFormat, left) => {
    const options = { includeMetadata: true };
    const { context } = await renderFiles({ "lost.md": null }, { targetFormat, options });
    // Has to survive unchanged: an export that brings no file must not replace the description of
    // one that did.
    writeFileSync(join(context.outputDir, "_export_manifest.json"), "{}");
    await expect(stage.execute(context)).rejects.toMatchObject({
      code: "PACKAGING_FAILED",
      details: { fatal: true },
    });
    expect(readdirSync(context.outputDir)).toEqual([...left, "_export_manifest.json"]);
    expect(readFileSync(join(context.outputDir, "_export_manifest.json"), "utf8")).toBe("{}");
  },
);

/** At the last moment at which nothing has its final name. */
async function failAtPicture(targetFormat: string, fail: (stop: () => void) => void) {
  const rendered = await renderFiles({ "a.md": "text", "b/c.md": "text" }, { targetFormat });
  const { cancellationToken, context } = rendered;
  // Belongs to the user, so no clean-up may touch it.
  writeFileSync(join(context.outputDir, "mine.txt"), "");
  // Replaces the check for all paths. Others pass without a look at the disk, and the picture runs
  // `fail`, which either throws or cancels through `stop`.
  vi.spyOn(context.fsApi, "validateReadable").mockImplementation((path) => {
    if (path.endsWith(PICTURE)) fail(() => cancellationToken.cancel("Stopped"));
  });
  context.tempDb.execute("INSERT INTO file_places (name, path) VALUES (?, 'resources/sea.png')", [PICTURE]);
  const stored = join(context.executionContext.vaultPath, "datastores", DATASTORE, "events/1/resources");
  mkdirSync(stored, { recursive: true });
  writeFileSync(join(stored, PICTURE), "pixels");
  return context;
}

it.each(["markdown", "html"])(
  "deletes the %s files of a cancelled export, and nothing else",
  async (targetFormat) => {
    const context = await failAtPicture(targetFormat, (stop) => stop());
    await expect(stage.execute(context)).rejects.toMatchObject({ code: "CANCELLED", message: "Stopped" });
    // The folder `b` has to go as well, since the html export made it in the output folder on its
    // way to `b/c.md`.
    expect(readdirSync(context.outputDir)).toEqual(["mine.txt"]);
  },
);

it.each([
  ["markdown", ["Notes (incomplete)", "mine.txt"]],
  ["html", ["mine.txt"]],
])("leaves no %s files that look complete on a drive that is full", async (targetFormat, left) => {
  // `ENOSPC` is one of the codes after which no further file would arrive, so it ends the export
  // with `PACKAGING_FAILED` rather than with a warning about one picture.
  const context = await failAtPicture(targetFormat, () => {
    throw Object.assign(new Error("no space left on device"), { code: "ENOSPC" });
  });
  await expect(stage.execute(context)).rejects.toMatchObject({ code: "PACKAGING_FAILED" });
  expect(readdirSync(context.outputDir)).toEqual(left);
});

it("gives exports that run at once folders of their own, which tell that they are incomplete", async () => {
  const { context } = await renderFiles({});
  const outputDir = context.outputDir;
  // The second call finds `Notes (incomplete)` taken and goes on to `Notes-2 (incomplete)`.
  const folders = [
    await PackageFolder.create(outputDir, "Notes"),
    await PackageFolder.create(outputDir, "Notes"),
  ];
  // On POSIX systems a rename can replace an empty folder. With a file in each, the later rename
  // to `Notes` fails, and that export tries the next name.
  for (const { path } of folders) writeFileSync(join(path, "a.md"), "");
  expect(readdirSync(outputDir)).toEqual(["Notes (incomplete)", "Notes-2 (incomplete)"]);
  // Both ask for `Notes` first, whatever number their incomplete folder had. Either can win, hence
  // the sorting before the comparison.
  const finished = await Promise.all(folders.map((folder) => folder.finish()));
  expect(finished.sort()).toEqual([join(outputDir, "Notes"), join(outputDir, "Notes-2")]);
  expect(readdirSync(outputDir)).toEqual(["Notes", "Notes-2"]);
});

it("moves into a folder of its own when another export comes first into the chosen one", async () => {
  const files = { "trips/a.html": "new", "b.html": "new" };
  const { context } = await renderFiles(files, { targetFormat: "html" });
  // Once this one has found nothing there and begins to copy.
  vi.spyOn(context.logger, "info").mockImplementationOnce(() =>
    writeFileSync(join(context.outputDir, "b.html"), "theirs"),
  );
  // The first log entry puts a foreign `b.html` in the way after the output folder has been
  // chosen. The export has to take back what it already placed there, such as `trips`, and begin
  // again in `Notes`.
  await stage.execute(context);
  expect(readdirSync(context.outputDir)).toEqual(["Notes", "b.html"]);
  expect(readdirSync(join(context.outputDir, "Notes"))).toEqual(["b.html", "trips"]);
  // Changing the folder loses no file, so there is nothing to warn of.
  expect(context.warnings).toEqual([]);
});

it.each(["markdown", "html"])("never makes the chosen folder anew for %s", async (targetFormat) => {
  const { context } = await renderFiles({ "a/b.md": "text" }, { targetFormat });
  // Like a drive that was disconnected. Making the folder anew would put the files somewhere else
  // than on that drive, so folders are made one level at a time and a missing parent is an error.
  rmSync(context.outputDir, { recursive: true });
  await expect(stage.execute(context)).rejects.toThrow(
    `The folder “${context.outputDir}” is not there. If it is on another drive, connect it.`,
  );
  expect(existsSync(context.outputDir)).toBe(false);
});
