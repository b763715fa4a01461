import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { createTestVault, importInThread } from "../../pipeline/testing/import-worker-run.ts";

const HEADER = "id,title,note,excerpt,url,folder,tags,created,cover,highlights,favorite";
const bookmark = (id: number, title: string, note = "") =>
  `${id},${title},${note},,https://${title}.example,Recipes,,2024-05-01T08:00:00Z,,,false`;
const SOUP = bookmark(1, "Soup", "Mine");

async function startImports() {
  const vault = await createTestVault();
  const importCsv = (name: string, rows: readonly string[], datastore?: string) => {
    const path = join(vault.folder, name);
    writeFileSync(path, [HEADER, ...rows].join("\n"));
    return importInThread(vault, "raindrop", path, datastore);
  };
  return { vault, importCsv };
}

it("imports a backup, and a newer one into the same source", async () => {
  const { importCsv } = await startImports();
  const first = await importCsv("backup.CSV", [SOUP]);
  expect(first.statistics.activity).toMatchObject({ blocksAdded: 4 });
  const again = await importCsv("newer.csv", [SOUP], first.datastoreGuid);
  expect(again.statistics.activity).toMatchObject({ blocksAdded: 0, blocksModified: 0, blocksDeleted: 0 });
  await expect(importCsv("backup.txt", [SOUP], first.datastoreGuid)).rejects.toThrow("requires a .csv file");
});

it("keeps what another backup lacks, and names it", async () => {
  const { vault, importCsv } = await startImports();
  const titles = () =>
    vault.client.db
      .all<{ content: string }>("SELECT content FROM block WHERE is_entry ORDER BY content")
      .map(({ content }) => content);
  const { datastoreGuid } = await importCsv("backup.csv", [SOUP, bookmark(2, "Cake")]);
  // Its end is missing.
  const part = await importCsv("backup.csv", [SOUP], datastoreGuid);
  expect(part.statistics.missingParts?.names).toEqual(["Cake"]);
  const other = await importCsv("breads.csv", [bookmark(3, "Rye")], datastoreGuid);
  expect(other.statistics.missingParts?.names).toEqual(["backup"]);
  expect(titles()).toEqual(["Cake", "Rye", "Soup"]);
});
