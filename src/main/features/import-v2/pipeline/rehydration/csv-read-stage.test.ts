import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it, vi } from "vitest";
import { stageRun } from "../testing/stage-context.ts";
import { CsvReadStage } from "./csv-read-stage.ts";

async function read(text: string) {
  const run = await stageRun();
  const path = join(run.vault.folder, "blocks.csv");
  writeFileSync(path, text);
  const warn = vi.spyOn(run.context.logger, "warn");
  await new CsvReadStage(path, "markdown").execute(run.context);
  const blocks = run.context.tempDb.all("SELECT * FROM new_state ORDER BY id");
  return { ...run, blocks, warn };
}

it("takes a block as it was, white space included, and fills in what older packages don't tell", async () => {
  const { blocks, context, warn } = await read(
    [
      "\uFEFFsourceUid,content,ctime,mtime,container,sequence,is_boundary,is_entry",
      'a,"  indented\n\n  text ",5,abc,"  ",12.7',
      ",without a name,1,1,,0",
      "b,,-7,8,a,1,1,1",
      "",
    ].join("\n"),
  );
  const common = { structure_type: "sequence", additional_dates: "{}", metadata: "{}" };
  expect(blocks).toMatchObject([
    {
      source_uid: "a",
      content: "  indented\n\n  text ",
      ctime: 5,
      mtime: 0,
      sequence: 12,
      container: null,
      is_boundary: 1,
      is_entry: 1,
      ...common,
    },
    {
      source_uid: "b",
      content: "",
      ctime: -7,
      mtime: 8,
      sequence: 1,
      container: "a",
      is_boundary: 1,
      is_entry: 1,
      ...common,
    },
  ]);
  expect(warn).toHaveBeenCalledExactlyOnceWith("Skipping row with missing sourceUid", { rowId: 2 });
  expect(await context.tempDb.getDiffStats()).toMatchObject({ added: 2 });
  expect(context.getStageMetadata("diff")).toMatchObject({ stats: { added: 2 }, isNewDatastore: true });
});

it.each([
  ["an empty file", "", "CSV file is empty"],
  ["a quote without end", 'sourceUid,content\na,"text', "CSV parse error: "],
])("refuses %s", async (_, text, message) => {
  await expect(read(text)).rejects.toThrow(message);
});
