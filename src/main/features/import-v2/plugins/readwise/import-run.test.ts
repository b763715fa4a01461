import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { createPluginContext, runPlugin } from "../../framework/testing/run-plugin.ts";
import { createTestVault, importInThread } from "../../pipeline/testing/import-worker-run.ts";
import { ReadwisePluginV2 } from "./readwise-plugin-v2.ts";

const HEADER =
  "Highlight,Book Title,Book Author,Amazon Book ID,Note,Color,Tags,Location Type,Location,Highlighted at,Document tags";
const DAY = "2024-05-01 08:00:00+00:00";
const ROWS = [
  `"Flour, water",Bread,Ann,B01,,yellow,"a, b",page,12,${DAY},"b,c"`,
  `See https://a.example/x and http://b.example,Bread,Ann,B01,Why?,,,offset,3417,2024-06-01 08:00:00+00:00,`,
  `Flour again,Bread,Ann,B01, ,,,page,12,${DAY},`,
  "Undated,Soup,,,,,,,,,",
];

it("imports an exported table, and a newer one into the same source", async () => {
  const vault = await createTestVault();
  const importCsv = async (name: string, rows: readonly string[], datastore?: string) => {
    const path = join(vault.folder, name);
    writeFileSync(path, [HEADER, ...rows].join("\n"));
    const { datastoreGuid, statistics } = await importInThread(vault, "readwise", path, datastore);
    const { blocksAdded, blocksModified, blocksDeleted } = statistics.activity;
    return { datastoreGuid, changes: [blocksAdded, blocksModified, blocksDeleted] };
  };
  const first = await importCsv("export.CSV", ROWS);
  expect(first.changes).toEqual([8, 0, 0]);
  expect((await importCsv("newer.csv", ROWS, first.datastoreGuid)).changes).toEqual([0, 0, 0]);
  expect((await importCsv("newer.csv", ROWS.slice(0, -1), first.datastoreGuid)).changes).toEqual([0, 0, 0]);
  await expect(importCsv("export.txt", ROWS, first.datastoreGuid)).rejects.toThrow(
    "Readwise plugin requires a .csv file",
  );
  writeFileSync(join(vault.folder, "other.csv"), "Title,Author\nEmma,Jane Austen");
  const other = importInThread(vault, "readwise", join(vault.folder, "other.csv"), first.datastoreGuid);
  await expect(other).rejects.toThrow("The file holds no highlights of Readwise.");
});

it("makes a book with highlights and their notes of the rows that belong together", async () => {
  const { context } = await createPluginContext("/");
  const path = join(context.fsApi.getTempDir(), "export.csv");
  writeFileSync(path, [HEADER, ...ROWS].join("\n"));
  const { result, blocks } = await runPlugin(new ReadwisePluginV2(), path, context);
  const book = blocks[0]!.source_uid;
  expect(blocks.map(({ source_uid, container, sequence }) => [source_uid, container, sequence])).toEqual([
    [book, null, 0],
    [`${book}_${DAY}_12`, book, 1],
    [`${book}_2024-06-01 08:00:00+00:00_3417`, book, 2],
    [`${book}_2024-06-01 08:00:00+00:00_3417-note`, `${book}_2024-06-01 08:00:00+00:00_3417`, 1],
    [`${book}_${DAY}_12_2`, book, 3],
    [`${book}_${DAY}_12_2-note`, `${book}_${DAY}_12_2`, 1],
    [blocks[6]!.source_uid, null, 0],
    [`${blocks[6]!.source_uid}__`, blocks[6]!.source_uid, 1],
  ]);
  expect(blocks[1]!.metadata).toMatchObject({
    entity: { properties: { location: { page: 12 }, tags: ["a", "b", "c"], color: "yellow" } },
    processed_data: { location: 12, tags: "a, b" },
  });
  expect(blocks[2]!.metadata).toMatchObject({
    entity: { properties: { location: { position: 3417 }, note: "Why?" } },
    component_entities: [
      { component_id: "comp_url_000", position_in_content: 4 },
      { component_id: "comp_url_001", entity_properties: { url: "http://b.example" } },
    ],
  });
  expect(blocks[7]).toMatchObject({ content: "Undated", ctime: 0 });
  expect(result.metadata).toMatchObject({
    booksProcessed: 2,
    highlightsProcessed: 4,
    notesProcessed: 2,
    errorsEncountered: 0,
    sourceAnalysis: { totalSources: 2, export: { columnCount: 11 } },
  });
});

it("knows books by a short name that never changes", () => {
  const plugin = new ReadwisePluginV2();
  expect(["abc", ""].map((key) => plugin.hashString(key))).toEqual(["22ci", "0"]);
});

const DATA = { type: "data", data: {} };
const REMOTE = { type: "data", data: { mode: "remote-api" } };
const FILE = { type: "file", path: "/a.csv" };

it.each([
  [{ source: REMOTE }, "api"],
  [{ source: DATA }, "csv"],
  [{ source: DATA, pluginConfig: { dataset: "reader" } }, "api"],
  [{ source: FILE, pluginConfig: { dataset: "reader" } }, "csv"],
  [{ source: REMOTE, pluginConfig: { readwiseSourceType: "csv" } }, "csv"],
  [{ source: FILE, metadata: { originalDatasourceName: "readwise-reader-remote" } }, "api"],
])("takes %j from the right place", (input, method) => {
  const importInput = { datasourceName: "readwise", ...input };
  expect(new ReadwisePluginV2().resolveIntakeMethod({ importInput } as never)).toBe(method);
});

it("doesn't guess what to fetch", async () => {
  const { context } = await createPluginContext("/");
  const importInput = { datasourceName: "readwise", source: REMOTE };
  await expect(new ReadwisePluginV2().execute({ importInput } as never, context)).rejects.toThrow(
    'Readwise API import requires pluginConfig.dataset to be "highlights" or "reader"',
  );
});
