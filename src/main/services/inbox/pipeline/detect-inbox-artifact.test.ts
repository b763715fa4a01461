import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it, vi } from "vitest";
import type { ImportableDatasource } from "../../../../../shared/datasources/datasource-descriptor.ts";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import { detectInboxArtifact } from "./detect-inbox-artifact.ts";

vi.mock("../../../../../shared/datasources/datasources.ts", async (importOriginal) => {
  const { IMPORTABLE_DATASOURCES } = await importOriginal<{
    IMPORTABLE_DATASOURCES: readonly ImportableDatasource[];
  }>();
  const habits = {
    id: "habits",
    importer: {
      supportedTypes: ["habits.json"],
      supportsDirectory: false,
      guide: { mainFile: { name: "habits.json", pattern: /^habits\.json$/, holds: "Habits" } },
    },
  };
  return { IMPORTABLE_DATASOURCES: [...IMPORTABLE_DATASOURCES, habits] };
});

it.each([
  ["Letter.DOCX", { plugin: "word" }],
  ["2024.habits.json", { plugin: "habits" }],
  ["Habits.json", { plugin: "habits" }],
  ["conversations.json", { reason: expect.stringMatching(/incomplete export/) }],
  ["table.csv", { reason: 'unsupported extension ".csv"' }],
  ["chat.db", { reason: 'unsupported extension ".db"' }],
  [".md", { reason: 'unsupported extension "(none)"' }],
])("finds out by its name who reads %s", async (name, detection) => {
  const path = join(tempFolder(), name);
  writeFileSync(path, "");
  expect(await detectInboxArtifact(path, async () => null)).toMatchObject(detection);
});
