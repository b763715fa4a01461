import { mkdirSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import { listFiles } from "./export-node.ts";
import { readChosenFolder } from "./read-chosen-folder.ts";

function writeFolder(...names: readonly string[]): string {
  const folder = tempFolder();
  for (const name of names) {
    mkdirSync(join(folder, name, ".."), { recursive: true });
    writeFileSync(join(folder, name), "");
  }
  return folder;
}

const namesIn = (...chosen: Parameters<typeof readChosenFolder>) =>
  listFiles(readChosenFolder(...chosen)).map(({ name }) => name);

it("counts a link to a folder as one file, wherever it leads", () => {
  const folder = writeFolder("a.md", "deep/b.md");
  symlinkSync(folder, join(folder, "deep/circle"));
  symlinkSync("/nowhere", join(folder, "lost"));
  expect(namesIn(folder).toSorted()).toEqual(["a.md", "b.md", "circle"]);
});

it("looks at what people see first, and says when it has not seen all of that", () => {
  const folder = writeFolder(".hidden/a", ".hidden/b", "a.md", "deep/b.md", "deep/c.md");
  const look = (mostEntries: number) => readChosenFolder(folder, { mostEntries, mostMs: 60_000 });
  expect(listFiles(look(5))).toHaveLength(3);
  expect([look(4).isPart, look(5).isPart]).toEqual([true, undefined]);
});
