/*
 * Checks how a source is recognised and measured before its messages are read. The first table
 * gives beginnings of files to validateMboxContent, the second lays out real temporary folders for
 * validateMboxPath. The last case builds a cycle of links on disk, since that can only be noticed
 * by resolving real paths.
 */
import { mkdirSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { tempFolder } from "../../../../../../libs/testing/temp-folder.ts";
import { createPluginContext } from "../../../../framework/testing/run-plugin.ts";
import { writeFiles } from "../../../../framework/testing/write-files.ts";
import { calculateDirectorySize } from "./describe-source-archive.ts";
import { validateMboxContent } from "./validate-mbox-content.ts";
import { validateMboxPath } from "./validate-mbox-path.ts";

// The surest pattern that matches decides. A weekday, date and time give "high"; a lone address or
// a header on the next line gives "medium". "From the start" has none of these, so it is refused
// despite its "From ".
it.each([
  ["From ann@x.org Mon Jan 01 10:00:00 2018\n", true, "high"],
  ["\uFEFFFrom ann@x.org Mon Jan 01 10:00:00 2018\n", true, "high"],
  ["\nFrom - Fri, 5 Aug 2016 10:57:20 +0000\r\n", true, "high"],
  ["From ann@x.org\n", true, "medium"],
  ["From ???@???\r\nReceived: by x", true, "medium"],
  ["From the start, all went well.\nThen not.", false, "low"],
  ["Subject: One", false, "low"],
])("the beginning %j of a file makes it an archive: %s", (head, valid, confidence) => {
  expect(validateMboxContent(head)).toMatchObject({ valid, confidence });
});

const ARCHIVE = "From ann@x.org Mon Jan 01 10:00:00 2018\n";

it.each<[string, Record<string, string>, object]>([
  ["as Apple Mail exports it", { mbox: ARCHIVE, table_of_contents: "" }, { mboxPath: "mbox" }],
  ["with one archive of any name", { "All mail.mbox": ARCHIVE }, { mboxPath: "All mail.mbox" }],
  [
    "with several",
    { "a.mbox": ARCHIVE, "b.mbox": ARCHIVE },
    { message: expect.stringContaining("2 archives") },
  ],
  [
    "with a folder in place of it",
    { "mbox/a": "" },
    { message: "Directory does not contain valid mbox data" },
  ],
  ["without anything", {}, { message: "Directory is empty" }],
])("looks into a folder %s", async (_, files, expected) => {
  const folder = tempFolder();
  writeFiles(folder, files);
  const { fsApi } = (await createPluginContext(folder)).context;
  const result = await validateMboxPath(fsApi, folder);
  // The temporary folder differs between runs, so its path and the slash are cut off before
  // comparing.
  const found = result.valid ? { ...result, mboxPath: result.mboxPath.slice(folder.length + 1) } : result;
  expect(found).toMatchObject(expected);
});

it("measures a folder that holds a link to itself", async () => {
  const folder = tempFolder();
  mkdirSync(join(folder, "inner"));
  writeFileSync(join(folder, "inner", "mbox"), "12345");
  // inner/circle leads back to the top folder. Its real path is already among the ancestors, so
  // the 5 bytes are counted once and one warning is logged.
  symlinkSync(folder, join(folder, "inner", "circle"));
  const { context, logs } = await createPluginContext(folder);
  expect(await calculateDirectorySize(folder, context)).toBe(5);
  expect(logs).toEqual(["[Mbox] Skipping recursive directory cycle"]);
});
