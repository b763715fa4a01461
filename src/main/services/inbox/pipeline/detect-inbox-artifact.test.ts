import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it, vi } from "vitest";
import type { ImportableDatasource } from "../../../../../shared/datasources/datasource-descriptor.ts";
import { findImporterOf } from "../../../features/import-v2/recognition/find-importer-of.ts";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import { detectInboxArtifact } from "./detect-inbox-artifact.ts";

vi.mock("../../../../../shared/datasources/datasources.ts", async (importOriginal) => {
  const original = await importOriginal<{ IMPORTABLE_DATASOURCES: readonly ImportableDatasource[] }>();
  const habits = {
    id: "habits",
    importer: {
      supportedTypes: ["habits.json"],
      supportsDirectory: false,
      guide: { mainFile: { name: "habits.json", pattern: /^habits\.json$/, holds: "Habits" } },
    },
  };
  return { ...original, IMPORTABLE_DATASOURCES: [...original.IMPORTABLE_DATASOURCES, habits] };
});

it.each<[string, object, string?]>([
  ["Letter.DOCX", { plugin: "word" }],
  ["2024.habits.json", { plugin: "habits" }],
  ["Habits.json", { plugin: "habits" }],
  ["conversations.json", { reason: expect.stringMatching(/incomplete export/) }],
  ["table.csv", { reason: 'unsupported extension ".csv"' }],
  ["links.csv", { plugin: "raindrop" }, "id,title,note,excerpt,url\n"],
  ["Weekly.txt", { plugin: "otter" }, "Ann Lee  0:03\nShall we begin?\n"],
  ["Timetable.txt", { reason: 'unsupported extension ".txt"' }, "Lunch 12:30\nTea 16:00\n"],
  ["chat.db", { reason: 'unsupported extension ".db"' }],
  [".md", { reason: 'unsupported extension "(none)"' }],
])("finds out who reads %s", async (name, detection, content = "") => {
  const path = join(tempFolder(), name);
  writeFileSync(path, content);
  expect(await detectInboxArtifact(path, { sniffZip: async () => null, findImporterOf })).toMatchObject(
    detection,
  );
});
