import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it, vi } from "vitest";
import type { ImportableDatasource } from "../../../../../shared/datasources/datasource-descriptor.ts";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import { sortOut } from "./recognise.ts";

vi.mock("../../../../../shared/datasources/datasources.ts", async (importOriginal) => {
  const { IMPORTABLE_DATASOURCES, ...others } = await importOriginal<{
    IMPORTABLE_DATASOURCES: readonly ImportableDatasource[];
  }>();
  const pattern = /^sleep\.json$/;
  const added = [
    { id: "habits", supportedTypes: ["habits.json"], guide: {} },
    {
      id: "sleep",
      supportedTypes: ["json"],
      guide: { mainFile: { name: "sleep.json", pattern, holds: "" } },
    },
  ].map(({ id, ...importer }) => ({ id, name: id, importer: { ...importer, supportsDirectory: false } }));
  return { ...others, IMPORTABLE_DATASOURCES: [...IMPORTABLE_DATASOURCES, ...added] };
});

it.each([
  ["an ending of its own", "2024.habits.json", "habits"],
  ["that ending alone", "Habits.json", "habits"],
  ["the same, downloaded once more", "habits (1).json", "habits"],
  ["its main file", "sleep.json", "sleep"],
])(
  "knows the records of an importer by %s, though their content tells nothing",
  async (_what, name, kind) => {
    const path = join(tempFolder(), name);
    writeFileSync(path, '{"days":[]}');
    expect(await sortOut([path])).toMatchObject({ exports: [{ kinds: [kind] }], refused: [] });
  },
);
