import { join } from "node:path";
import { expect, it } from "vitest";
import { writeFiles } from "../../features/import-v2/framework/testing/write-files.ts";
import { exportFromVault } from "../../features/import-v2/pipeline/testing/export-from-vault.ts";
import {
  createTestVault,
  importInThread,
} from "../../features/import-v2/pipeline/testing/import-worker-run.ts";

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
  const { warnings, files, read } = await exportFromVault(vault, datastoreGuid!, "markdown");
  expect(warnings).toEqual([]);
  expect(Object.fromEntries(files.map((name) => [name, read(name)]))).toEqual(NOTES);
});
