/*
 * Runs the stage on real files in a temporary vault folder, once for each kind of source, and
 * compares the metadata it provides. `extract` builds the source inside that folder, puts it into
 * the context's input and returns it beside the result, so that tests can check that it is passed
 * on.
 */
import { mkdirSync, truncateSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { describe, expect, it } from "vitest";
import type { ImportSource } from "../../../../../shared/imports/import-input.ts";
import { ExtractionStage } from "./extraction-stage.ts";
import { stageRun } from "./testing/stage-context.ts";

/**
 * Equal to the limit in the stage, which isn't exported; both have to change together.
 */
const LIMIT_BYTES = 50 * 1024 * 1024;

async function extract(makeSource: (folder: string) => ImportSource, refs = {}) {
  const { context, vault } = await stageRun(refs);
  const source = makeSource(vault.folder);
  Object.assign(context.input, { source });
  await new ExtractionStage().execute(context);
  return { source, extraction: context.stages.extraction };
}

/**
 * States a size of 0 on purpose of the comparison: a total of 3 bytes can then only come from the
 * file on disk.
 */
function fileIn(folder: string, name: string, content = "[1]") {
  const path = join(folder, name);
  writeFileSync(path, content);
  return { type: "file", path, name, size: 0 } as const;
}

describe("a single file", () => {
  // Covers an extension in capitals, text that isn't JSON, and an unknown type, which arrives as
  // bytes instead of a string.
  it.each([
    { name: "notes.JSON", fileType: "application/json", rawData: "[1]" },
    { name: "notes.md", fileType: "text/markdown", rawData: "[1]" },
    { name: "notes.unheard-of", fileType: "application/octet-stream", rawData: Buffer.from("[1]") },
  ])("is read: $name", async ({ name, fileType, rawData }) => {
    const { source, extraction } = await extract((folder) => fileIn(folder, name));
    expect(extraction).toEqual({ files: source, totalBytes: 3, rawData, fileType });
  });

  it("is left to the plugin when it is large", async () => {
    const { extraction } = await extract((folder) => {
      const source = fileIn(folder, "mail.txt");
      // Stretches the file to exactly the limit without writing its content. The stage reads only
      // what is smaller, so this is the smallest file that it leaves unread.
      truncateSync(source.path, LIMIT_BYTES);
      return source;
    });
    expect(extraction).toMatchObject({ totalBytes: LIMIT_BYTES, rawData: null });
  });
});

it("takes the stated size of files that are missing", async () => {
  const { source, extraction } = await extract((folder) => ({
    type: "files",
    files: [fileIn(folder, "a.txt"), { path: join(folder, "gone.txt"), name: "gone.txt", size: 40 }],
  }));
  // 3 bytes measured for `a.txt` and 40 stated for the missing file.
  expect(extraction).toEqual({ files: source, totalBytes: 43, rawData: null, fileType: "multiple" });
});

it("lists the files of a folder and of its folders", async () => {
  const { extraction } = await extract((folder) => {
    const path = join(folder, "source");
    mkdirSync(join(path, "inner"), { recursive: true });
    fileIn(path, "a.txt");
    fileIn(path, "b.log");
    fileIn(join(path, "inner"), "c.txt");
    return { type: "directory", path, excludePatterns: ["*.log"] };
  });
  // The pattern drops `b.log`, which leaves two files of 3 bytes, one of them in the inner folder.
  expect(extraction).toMatchObject({ files: { totalFiles: 2 }, totalBytes: 6, fileType: "directory" });
});

it("counts the bytes of data in memory", async () => {
  const { extraction } = await extract(() => ({ type: "data", data: ["é"] }));
  // The text has five characters, but `é` takes two bytes in UTF-8, which makes 6.
  expect(extraction).toEqual({ files: null, totalBytes: 6, rawData: '["é"]', fileType: "application/json" });
});

it("touches no file when blocks are only parsed anew", async () => {
  // The path leads to no file, so any attempt to look at it would fail the test.
  const gone = { type: "file", path: "/gone.txt", name: "gone.txt", size: 1 } as const;
  const { extraction } = await extract(() => gone, { isReparseMode: true });
  expect(extraction).toEqual({ files: null, totalBytes: 0, rawData: null, fileType: "reparse" });
});
