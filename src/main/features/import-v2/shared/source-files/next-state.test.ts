import { join } from "node:path";
import { beforeEach, expect, it } from "vitest";
import { writeFiles } from "../../framework/testing/write-files.ts";
import { createTestVault, importInThread, type TestVault } from "../../pipeline/testing/import-worker-run.ts";

let vault: TestVault;
beforeEach(async () => {
  vault = await createTestVault();
});

const TERMS = "We send the rye on the first of each month, and you pay within two weeks. Thank you, Ann.";
const README = "How to build it, how to run it and how to help, with the names of all who did";

it.each([
  {
    what: "two months of bills with the same terms",
    names: ["invoice", "timesheet", "payslip", "terms"],
    textOf: (name: string, folder: string) =>
      name === "terms" ? TERMS : `The ${name} of ${folder}. ${TERMS}`,
    alike: 1,
  },
  {
    what: "two projects with the same licence",
    names: ["README", "CHANGELOG", "CONTRIBUTING", "LICENSE", "src/README", "docs/README"],
    textOf: (name: string, folder: string) =>
      name === "LICENSE" ? TERMS : `${folder} is ${folder.repeat(2)}, ${name} of ${folder}: ${folder}s`,
    alike: 1,
  },
  {
    what: "another person’s notes of the same names",
    names: ["Tea", "Rye", "Rent", "Oslo", "Home", "Work"],
    textOf: (name: string, folder: string) => `${README} ${name}, says ${folder}`,
    alike: 0,
  },
])("keeps both: $what", async ({ names, textOf, alike }) => {
  const write = (folder: string) =>
    writeFiles(
      join(vault.folder, folder),
      Object.fromEntries(names.map((name) => [`${name}.md`, textOf(name, folder)])),
    );
  const texts = () =>
    vault.client.db
      .all<{ text: string }>("SELECT content AS text FROM block WHERE NOT is_entry AND container IS NOT NULL")
      .map(({ text }) => text);
  write("January");
  const { datastoreGuid } = await importInThread(vault, "markdown", join(vault.folder, "January"));
  write("February");
  await importInThread(vault, "markdown", join(vault.folder, "February"), datastoreGuid);
  const both = new Set(
    ["January", "February"].flatMap((folder) => names.map((name) => textOf(name, folder))),
  );
  expect(both.size).toBe(2 * names.length - alike);
  expect(new Set(texts())).toEqual(both);
});
