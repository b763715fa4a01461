import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { createTestVault, importInThread } from "../../pipeline/testing/import-worker-run.ts";

const HEADER = "id,title,note,excerpt,url,folder,tags,created,cover,highlights,favorite";
const SOUP = "1,Soup,Mine,,https://soup.example,Recipes,,2024-05-01T08:00:00Z,,,false";

it("imports a backup, and a newer one into the same source", async () => {
  const vault = await createTestVault();
  const importCsv = async (name: string, rows: readonly string[], datastore?: string) => {
    const path = join(vault.folder, name);
    writeFileSync(path, [HEADER, ...rows].join("\n"));
    return importInThread(vault, "raindrop", path, datastore);
  };
  const first = await importCsv("backup.CSV", [SOUP]);
  expect(first.statistics.activity).toMatchObject({ blocksAdded: 4 });
  const again = await importCsv("newer.csv", [SOUP], first.datastoreGuid);
  expect(again.statistics.activity).toMatchObject({ blocksAdded: 0, blocksModified: 0, blocksDeleted: 0 });
  await expect(importCsv("backup.txt", [SOUP], first.datastoreGuid)).rejects.toThrow("requires a .csv file");
});
