import { join } from "node:path";
import { expect, it } from "vitest";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import { writeFiles } from "../framework/testing/write-files.ts";
import { locateExport } from "./locate-export.ts";

it.each([
  [
    "the parts of an export",
    ["data/conversations-000/conversations.json", "data/projects-000/projects/a.json"],
  ],
  ["an export among numbered folders", ["data/conversations.json", "holiday-001/a.jpg"]],
])("finds the folder of %s", async (_what, files) => {
  const folder = tempFolder();
  writeFiles(folder, Object.fromEntries(files.map((file) => [file, "[]"])));
  expect(await locateExport(folder, "claude")).toEqual({ type: "directory", path: join(folder, "data") });
});
