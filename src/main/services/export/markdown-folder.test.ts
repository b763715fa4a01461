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
  "places/Lists.md":
    '- [[../plans/Plan A]] ![[SEA.png]]\n    - <img src="../resources/sea.png">\n- ![](..\\my%20maps\\map.png)  \n',
  "my maps/map.png": "a map",
  "resources/sea.png": "the sea",
  "Bills.md":
    "[old](bills/2022/Invoice.pdf) [last year](bills/2023/Invoice.pdf) [now](bills/2024/Invoice.pdf) [more](bills/2024/Invoice.pdf)\n",
  "bills/2023/Invoice.pdf": "9 euros",
  "bills/2024/Invoice.pdf": "11 euros",
  "Slips.md":
    "The box[^3] and [budget](Budget.md)\n\n![one](att/image%20(1).png)\n\n[^3]: Ahrens (2017), p. 12\n\n[Ann]: Lisbon is nice\n",
  "att/image (1).png": "a slip",
  "Authors/Ahrens.md": "Sönke\n",
  "Anna/Budget.md": "5 euros\n",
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

  const pages = await exportFromVault(vault, datastoreGuid!, "html");
  const bills = pages.read("Bills.html");
  expect(bills, "nobody has that of 2022").toMatch(/<li>old <a /);
  const [lastYear, now] = Array.from(bills.matchAll(/<a href="([^"]+)"/g), ([, file]) => pages.read(file!));
  expect([lastYear, now]).toEqual(["9 euros", "11 euros"]);
  expect(pages.read("Slips.html"), "as the window does").toMatch(/href="[^"]*Budget.html"/);
});

it("names notes that were chosen one by one as people know them", async () => {
  const vault = await createTestVault();
  const notes = { "a/todo.md": "Milk\n", "b/todo.md": "Bread\n", "log-20240501.md": "Rain\n" };
  writeFiles(vault.folder, notes);
  const chosen = Object.keys(notes).map((path) => join(vault.folder, path));
  const { datastoreGuid } = await importInThread(vault, "markdown", chosen);
  const { files } = await exportFromVault(vault, datastoreGuid!, "markdown");
  expect(files).toEqual(["log-20240501.md", "todo (a).md", "todo (b).md"]);
});

it("gives each page of a graph a title of its own, and leads links there", async () => {
  const vault = await createTestVault();
  const folder = join(vault.folder, "notes");
  writeFiles(folder, {
    "2023/Trip/Plan.md": "Ferry\n",
    "2024/Trip/Plan.md": "As in [2023](../../2023/Trip/Plan.md)\n",
    "Home.md": "Next: [2024](2024/Trip/Plan.md)\n",
  });
  const { datastoreGuid } = await importInThread(vault, "markdown", folder);
  const { files, read } = await exportFromVault(vault, datastoreGuid!, "roam-json");
  const pages = files.flatMap((name) => JSON.parse(read(name)));
  const textOf = (title: string) => pages.find((page) => page.title === title).children[0].string;
  expect(textOf("Trip/Plan")).toBe("Ferry");
  expect(textOf("Trip/Plan (2)")).toBe("As in [2023]([[Trip/Plan]])");
  expect(textOf("Home")).toBe("Next: [2024]([[Trip/Plan (2)]])");
});
