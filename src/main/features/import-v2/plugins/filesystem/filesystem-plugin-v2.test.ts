import { hash } from "node:crypto";
import fs, { mkdirSync, rmSync, symlinkSync, truncateSync } from "node:fs";
import { syncBuiltinESMExports } from "node:module";
import { basename, join } from "node:path";
import { beforeEach, expect, it, onTestFinished, vi } from "vitest";
import type { ImportInput } from "../../../../../../shared/imports/import-input.ts";
import { tempFolder } from "../../../../libs/testing/temp-folder.ts";
import { buildPromoteImportInput } from "../../actions/promotion/build-promote-import-input.ts";
import { readPromotableReference } from "../../actions/promotion/file-reference.ts";
import { createPluginContext, pluginInput, runPlugin } from "../../framework/testing/run-plugin.ts";
import { writeFiles } from "../../framework/testing/write-files.ts";
import type { KnownBlocks } from "../../pipeline/known-blocks.ts";
import { textAt, tinyPdf } from "../../shared/pdf/testing/tiny-pdf.ts";
import { EarlierImport } from "./earlier-import.ts";
import { FilesystemPluginV2 } from "./filesystem-plugin-v2.ts";
import { MAX_BLOCKIFY_BYTES } from "./inline-documents.ts";

let root: string;
beforeEach(() => {
  root = tempFolder();
});

const inputWith = (more: Partial<ImportInput>) => {
  const { importInput, ...input } = pluginInput(root);
  return { ...input, importInput: { ...importInput, ...more } };
};

it("points at each file, folder and link where it lies", async () => {
  writeFiles(root, { "letters/dear.log": "Dear", "calendar.ics": "BEGIN:VCALENDAR", "fake.pst": "no" });
  symlinkSync("letters/dear.log", join(root, "latest"));
  const { context } = await createPluginContext(root);
  const { blocks, find, result } = await runPlugin(new FilesystemPluginV2(), root, context);
  const uid = `filesystem:${root}`;
  expect(blocks).toHaveLength(6);
  expect(find(uid)).toMatchObject({
    content: basename(root),
    container: null,
    is_entry: 0,
    is_boundary: 1,
    structure_type: "set",
    metadata: { isRoot: true, entity: { type: "Collection", subtype: "filesystem-folder" } },
  });
  expect(find(`${uid}/letters/dear.log`)).toMatchObject({
    content: "dear.log",
    container: `${uid}/letters`,
    is_entry: 1,
    sequence: -1,
    metadata: {
      shape: ["structural", "leaf", "file"],
      entity: {
        properties: {
          location: { type: "local", scheme: "system", uri: `system://${root}/letters/dear.log` },
          filename: "dear.log",
          size_bytes: 4,
          extension: "log",
          readable: true,
          mime_type: null,
          hash: hash("sha256", "Dear"),
        },
      },
      processed_data: { fileKind: "plain-text", previewRenderers: ["base", "text", "metadata"] },
    },
  });
  expect(find(`${uid}/latest`)!.metadata).toMatchObject({
    entity: { subtype: "symlink" },
    original: { targetPath: "letters/dear.log" },
  });
  expect(find(`${uid}/calendar.ics`)!.metadata.processed_data).toMatchObject({
    promoteTarget: {
      datasource: "ics-calendar",
      sourceType: "file",
      confidence: "certain",
      method: "signature",
    },
  });
  const calendar = readPromotableReference("7", JSON.stringify(find(`${uid}/calendar.ics`)!.metadata))!;
  expect(buildPromoteImportInput(calendar, calendar.promoteTarget, undefined)).toMatchObject({
    datasourceName: "ics-calendar",
    source: { type: "file", path: join(root, "calendar.ics"), name: "calendar.ics", size: 15 },
  });
  expect(find(`${uid}/fake.pst`)!.metadata.processed_data.previewRenderers).toEqual(["base", "metadata"]);

  expect(result.metadata).toMatchObject({
    stats: { fileCount: 3, folderCount: 2, symlinkCount: 1, totalSizeBytes: 21 },
    preScan: { totalEntries: 6 },
  });
  expect(result.sourceArchive).toMatchObject({
    type: "manifest",
    rootPath: root,
    containsEmbeddedMedia: false,
    entries: { length: 6 },
  });
});

it.each([
  ["a file", { source: { type: "file", path: "/a", name: "a", size: 1 } }, "got 'file'"],
  ["no path", { source: { type: "directory", path: "" } }, "non-empty source.path"],
  ["too many files", { pluginConfig: { entryCeiling: 2 } }, "root exceeds entry ceiling (2)"],
] as const)("refuses %s", async (_, more, message) => {
  writeFiles(root, { "a.txt": "" });
  const { context } = await createPluginContext(root);
  await expect(new FilesystemPluginV2().execute(inputWith(more), context)).rejects.toThrow(message);
});

it("names the files of which only the names are searched, but for pictures and empty ones", async () => {
  const files = {
    "a.odt": "A",
    "b.doc": "B",
    "c.png": "C",
    "d.rtf": "",
    "e.txt": "E",
    "f.md": "",
    "g.CR2": "G",
  };
  writeFiles(root, files);
  const { context, warnings } = await createPluginContext(root);
  const { result } = await runPlugin(new FilesystemPluginV2(), root, context);
  expect(warnings.filter(({ leftOut }) => leftOut)).toMatchObject([
    {
      message: "Of 2 files, only the names are searched. They are “a.odt” and “b.doc”.",
      leftOut: { names: 2 },
    },
  ]);
  expect(result.metadata).toMatchObject({ stats: { fileCount: 7, textFileCount: 3 } });
});

it("lists a document of which no text can be had, and goes on with the next", async () => {
  writeFiles(root, { "broken.docx": "no", "huge.md": "", "scan.pdf": tinyPdf([""]), "zoo.md": "A cat" });
  writeFiles(root, { "torn.csv": 'name\n"Ann' });
  const signs = textAt(50, 700, "\\001\\002\\003\\004 a \\005");
  writeFiles(root, { "signs.pdf": tinyPdf([signs]) });
  truncateSync(join(root, "huge.md"), MAX_BLOCKIFY_BYTES + 1);
  const { context, unread, warnings } = await createPluginContext(root);
  const { blocks, find } = await runPlugin(new FilesystemPluginV2(), root, context);
  const uid = (name: string) => `filesystem:${root}/${name}`;
  expect(blocks).toHaveLength(8);
  const told = warnings.map(({ code, details }) => [
    (details as { relativePath?: string } | undefined)?.relativePath,
    code,
  ]);
  expect(Object.fromEntries(told)).toMatchObject({
    "broken.docx": "BLOCKIFY_FAILED",
    "huge.md": "BLOCKIFY_SKIPPED_OVER_BUDGET",
    "scan.pdf": "BLOCKIFY_SKIPPED",
    "torn.csv": "BLOCKIFY_FAILED",
  });
  expect(warnings.map(({ code }) => code)).toContain("PDF_FONT_UNREADABLE");
  // The next update tells of its font again, and not of a scan.
  const failureOf = (name: string) => find(uid(name))!.metadata.documentFailure;
  expect([failureOf("signs.pdf"), failureOf("scan.pdf")]).toEqual(["PDF_FONT_UNREADABLE", undefined]);
  // An update keeps what was known of these.
  expect(new Set(unread)).toEqual(
    new Set(["broken.docx", "huge.md", "torn.csv"].map((name) => ({ uid: uid(name) }))),
  );
  const renderers = (name: string) => find(uid(name))!.metadata.processed_data.previewRenderers;
  expect(renderers("broken.docx")).toEqual(["base", "metadata"]);
  expect(renderers("zoo.md")).toEqual(["base", "blockified", "metadata"]);
});

it("keeps the names that earlier versions gave to the texts of PDF files", async () => {
  writeFiles(root, { "Fax.pdf": tinyPdf([textAt(50, 700, "Some text.")]) });
  const { context } = await createPluginContext(root);
  const file = `filesystem:${root}/Fax.pdf`;
  const earlierRoot = `pdf:${hash("sha256", file.toLowerCase()).slice(0, 16)}`;
  const known = [{ uid: `${earlierRoot}#pdf_paragraph:1`, container: file, sequence: 0 }];
  const knownBlocks = { childrenOf: (uid: string) => (uid === file ? known : []) } as unknown as KnownBlocks;
  const { blocks } = await runPlugin(new FilesystemPluginV2(), root, { ...context, knownBlocks });
  const texts = blocks.map(({ source_uid: uid }) => uid).filter((uid) => uid.startsWith("pdf:"));
  expect(texts).toEqual([expect.stringContaining(`${earlierRoot}#`)]);
});

it("fails when the folder is gone, and keeps what was known of one that is suddenly empty", async () => {
  const { context, unread, warnings } = await createPluginContext(root);
  await new FilesystemPluginV2().execute(inputWith({}), context);
  expect(unread).toEqual([]);
  const earlierImport = new EarlierImport("filesystem:/first/place", {
    findNode: () => undefined,
    findProcessedData: () => ({}),
    findLinks: () => [],
  });
  // The system leaves it behind.
  writeFiles(root, { ".DS_Store": "" });
  await new FilesystemPluginV2().execute(inputWith({}), { ...context, earlierImport });
  expect(unread).toEqual([{ uid: "filesystem:/first/place" }]);
  expect(warnings.at(-1)).toMatchObject({ code: "FOLDER_EMPTY" });
  const input = inputWith({});
  rmSync(root, { recursive: true });
  await expect(new FilesystemPluginV2().execute(input, context)).rejects.toThrow("can no longer be found");
});

it("keeps what was known of what may not be read, names documents, and fails for the chosen folder", async () => {
  writeFiles(root, { "closed/a.txt": "", "b.txt": "", "c.md": "", "d.log": "" });
  let closed = ["closed", "c.md", "d.log"].map((name) => join(root, name));
  const { readdirSync, openSync } = fs;
  const unlessClosed = (open: typeof openSync | typeof readdirSync) => (path: string, how: never) => {
    if (closed.includes(path)) throw Object.assign(new Error("EACCES"), { code: "EACCES" });
    return open(path, how);
  };
  vi.spyOn(fs, "readdirSync").mockImplementation(unlessClosed(readdirSync) as never);
  vi.spyOn(fs, "openSync").mockImplementation(unlessClosed(openSync) as never);
  syncBuiltinESMExports();
  onTestFinished(() => {
    vi.restoreAllMocks();
    syncBuiltinESMExports();
  });
  const { context, unread, warnings } = await createPluginContext(root);
  const { blocks } = await runPlugin(new FilesystemPluginV2(), root, context);
  expect(blocks).toHaveLength(5);
  expect(new Set(unread)).toEqual(new Set(closed.map((path) => ({ uid: `filesystem:${path}` }))));
  const told = warnings.filter(({ leftOut }) => leftOut);
  expect(told).toMatchObject([{ code: "BLOCKIFY_FAILED", details: { relativePath: "c.md" } }]);
  closed = [root];
  await expect(new FilesystemPluginV2().execute(inputWith({}), context)).rejects.toThrow("may not read");
});

it("keeps the text of a note that its cloud service can't bring now, and reads it the next time", async () => {
  const folder = join(root, "Dropbox");
  writeFiles(folder, { "a.md": "A [[b]]" });
  const { context, unread, warnings } = await createPluginContext(root);
  const { size, mtimeMs } = fs.statSync(join(folder, "a.md"));
  const times = { ctime: 0, mtime: Math.trunc(mtimeMs), fileTime: null };
  const earlierImport = new EarlierImport(`filesystem:${folder}`, {
    findNode: () => ({ ...times, size, hash: "a", target: null, documentVersion: 2, documentFailure: null }),
    findProcessedData: () => ({}),
    findLinks: () => [],
    recallDocument: async () => ({ hasText: true, processedData: {} }),
  });
  const { readFile } = fs.promises;
  fs.promises.readFile = () => Promise.reject(new Error("offline"));
  syncBuiltinESMExports();
  onTestFinished(() => {
    fs.promises.readFile = readFile;
    syncBuiltinESMExports();
  });
  const { find } = await runPlugin(new FilesystemPluginV2(), folder, { ...context, earlierImport });
  const { metadata } = find(`filesystem:${folder}/a.md`)!;
  expect(metadata).toMatchObject({
    documentVersion: 2,
    processed_data: { previewRenderers: ["base", "blockified", "metadata"] },
  });
  expect(metadata.documentFailure).toBeUndefined();
  expect(unread).toEqual([{ uid: `filesystem:${folder}/a.md`, isUnchanged: true }]);
  expect(warnings.filter(({ leftOut }) => leftOut)).toEqual([]);
});

it("hands the tree of a project's folder over as a whole, if it isn't too large", async () => {
  writeFiles(root, { ".a.txt": "", ".DS_Store": "" });
  mkdirSync(join(root, "b.tmp"));
  const { context } = await createPluginContext(root);
  const fold = (pluginConfig: object) =>
    new FilesystemPluginV2().execute(
      inputWith({ regionScope: { rootId: 1 }, pluginConfig: { ...pluginConfig } }),
      context,
    );
  const { blocks } = await fold({});
  expect(blocks.filter(({ container }) => container === null)).toHaveLength(1);
  expect(blocks).toHaveLength(3);
  expect(context.tempDb.get("SELECT COUNT(*) AS count FROM new_state")).toEqual({ count: 0 });
  await expect(fold({ regionEntryCeiling: 2 })).rejects.toMatchObject({ code: "MEMORY_EXHAUSTED" });
});
