import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { upTo } from "../../../../libs/testing/random-from.ts";
import { tempFolder } from "../../../../libs/testing/temp-folder.ts";
import { type CsvRecord, parseCsvSync } from "../../shared/csv.ts";
import { toCsvLine } from "../csv-line.ts";
import { PackageCsv } from "./package-csv.ts";

async function read(text: string) {
  const path = join(tempFolder(), "blocks.csv");
  writeFileSync(path, text);
  const csv = await PackageCsv.open(path);
  const records: CsvRecord[] = [];
  try {
    for (let page = await csv.take(1000); page.length > 0; page = await csv.take(1000)) records.push(...page);
  } finally {
    await csv.close();
  }
  return { csv, path, records };
}

it.each([
  ["the usual", "a,b\n1,2\n3,4\n"],
  ["no end of the last line", 'a,b\n1,"2"\n3,'],
  ["lines of Windows", 'a,b\r\n1,"2"\r\n\r\n3,4\r\n'],
  ["a byte order mark", "\uFEFFa,b\n1,2\n"],
  ["texts of every kind", toCsvLine(["a", "b"]) + toCsvLine([' "x",\r\n# "" ', "漢字 🦉"])],
  ["a text of several megabytes", toCsvLine(["a", "b"]) + toCsvLine(['"é\n'.repeat(1_000_000), "end"])],
  ["texts that end where a piece of the file does", `a,b\n${`"${"x".repeat(8185)}""",é\n`.repeat(300)}`],
  ["nothing", ""],
])("reads what the library would read: %s", async (_, text) => {
  expect((await read(text)).records).toEqual(parseCsvSync(text));
});

it("ends a page before a text that would make it too large", async () => {
  const lines = ["short", "long ".repeat(2_000_000), "end"].map((text) => toCsvLine([text]));
  const { path } = await read(`a\n${lines.join("")}`);
  const csv = await PackageCsv.open(path);
  const lengths: number[] = [];
  for (let page = await csv.take(10); page.length > 0; page = await csv.take(10)) lengths.push(page.length);
  expect(lengths).toEqual([1, 1, 1]);
  await csv.close();
});

it("goes on where it is told to", async () => {
  const rows = upTo(5000).map((index) => toCsvLine([index, `"é" ${index}`]));
  const { path } = await read(`# kestrune.blocks-diff v2\n${toCsvLine(["a", "b"])}${rows.join("")}`);
  const csv = await PackageCsv.open(path);
  await csv.skip(3000);
  const { position } = csv;
  const next = await csv.take(2);
  csv.seek(position);
  expect(await csv.take(2)).toEqual(next);
  expect(next).toEqual([3000, 3001].map((index) => ({ a: String(index), b: `"é" ${index}` })));
  await csv.close();
});

it.each(['a\n"1', 'a\n"1"2\n'])("refuses a file that is no CSV (%j)", async (text) => {
  await expect(read(text)).rejects.toThrow(/^CSV parse error in .*blocks\.csv: /);
});
