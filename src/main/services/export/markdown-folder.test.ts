import { mkdirSync, readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { writeFiles } from "../../features/import-v2/framework/testing/write-files.ts";
import {
  createTestVault,
  importInThread,
} from "../../features/import-v2/pipeline/testing/import-worker-run.ts";
import { ExportService } from "./export-service.ts";

const NOTES = {
  "Home.md":
    "---\ntags: [travel]\n---\n\n# Home\n\nSee [[kyoto|the city]] and [the plan](plans/Plan%20A.md#costs).\n\n* one\n\t* two\n",
  "places/Kyoto.md": "Temples\n=======\n\n1. one\n1. two\n\n> quoted\n",
  "places/Map.md":
    "![map](<../my maps/map.png>) ![[sea.png|300]] ![[sea.png#top]]\n\n> [!note]\n> ![same](../my%20maps/map.png)\n",
  "my maps/map.png": "a map",
  "resources/sea.png": "the sea",
  "Bills.md":
    "[last year](bills/2023/Invoice.pdf), [now](bills/2024/Invoice.pdf), [more](bills/2024/Invoice.pdf)\n",
  "bills/2023/Invoice.pdf": "9 euros",
  "bills/2024/Invoice.pdf": "11 euros",
  "plans/Plan A.md": "The *plan* costs 5 < 6\n\n| a | b |\n|---|--:|\n| 1 | 2 |\n",
};

it("gives an untouched folder of notes back line for line", async () => {
  const vault = await createTestVault();
  const folder = join(vault.folder, "notes");
  writeFiles(folder, NOTES);
  const { datastoreGuid } = await importInThread(vault, "markdown", folder);
  const outputPath = join(vault.folder, "output");
  mkdirSync(outputPath);
  const service = new ExportService({
    dbPath: vault.dbPath,
    vaultPath: vault.folder,
    vaultId: "vault-1",
    tempDir: join(vault.folder, "temp"),
    createLogger: () => ({ debug() {}, info() {}, warn() {}, error() {} }),
  });
  const result = await service.export({
    caller: { type: "internal" },
    datastoreId: datastoreGuid!,
    datastoreName: "Notes",
    targetFormat: "markdown",
    outputPath,
    options: {},
  });
  expect(result).toMatchObject({ success: true, errors: [], warnings: [] });
  const read = (name: string) => readFileSync(join(result.outputPath, name), "utf8");
  const names = readdirSync(result.outputPath, { recursive: true, encoding: "utf8" });
  const files = names.filter((name) => name.includes(".") && name !== "_package.json");
  expect(Object.fromEntries(files.map((name) => [name, read(name)]))).toEqual(NOTES);
});
