import { join } from "node:path";
import { expect, it } from "vitest";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import { writeFiles } from "../framework/testing/write-files.ts";
import { locateExport } from "./locate-export.ts";

it.each<[string, string, readonly string[]]>([
  [
    "the parts of an export",
    "claude",
    ["export/conversations-000/conversations.json", "export/projects-000/projects/a.json"],
  ],
  ["an export among numbered folders", "claude", ["export/conversations.json", "holiday-001/a.jpg"]],
  ["an export beside others’ data", "x-twitter", ["export/data/tweets.js", "others/data/a.js"]],
])("finds the folder of %s", async (_what, kind, files) => {
  const folder = tempFolder();
  writeFiles(folder, Object.fromEntries(files.map((file) => [file, "[]"])));
  expect(await locateExport(folder, kind)).toEqual({ type: "directory", path: join(folder, "export") });
});

it("takes the folder that was found in an archive, whatever its files are called", async () => {
  const folder = tempFolder();
  writeFiles(folder, { "2019/tweet.js": "window.YTD.tweet.part0 = []", "Letter.txt": "" });
  expect(await locateExport(folder, "x-twitter", "2019")).toEqual({
    type: "directory",
    path: join(folder, "2019"),
  });
});
