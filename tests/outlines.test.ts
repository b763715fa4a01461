/*
 * Imports a small graph from Roam Research and follows its references in both directions, then
 * checks when the application offers to keep such a source up to date. Both tests write the same
 * graph to disk as a backup. In the first, the references between its blocks matter. In the
 * second, only the place of the file does: one copy lies in the backup folder under the home
 * folder, the other outside it.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import {
  ANN,
  block,
  page,
  toEdnBackup,
} from "../src/main/features/import-v2/plugins/roam-research/testing/roam-graph.ts";
import { PIXEL } from "../src/main/features/import-v2/plugins/word/testing/write-docx.ts";
import { tempFolder } from "../src/main/libs/testing/temp-folder.ts";
import { beginImport } from "./support/begin-import.ts";
import { Person } from "./support/person.ts";
import { itForAda, settleIn } from "./support/settled-in.ts";
import { startApplication } from "./support/start.ts";
import { until } from "./support/until.ts";

/**
 * The numbers tie the graph together: page 10 has the blocks 100 to 103, page 20 has 200 to 202,
 * and "((block-200))" points to block 200. Block 103 leads to 201, and that one to the picture in
 * 202, so the picture is two references away from "Bread".
 */
const GRAPH = [
  ...ANN,
  ...page(10, "Bread", 100, 101, 102, 103),
  ...block(100, "{{[[TODO]]}} Bake [[Rye]] on #sunday", 0, [10]),
  ...block(101, "Why:: ((block-200))", 1, [10]),
  // It refers to itself.
  ...block(102, "Again ((block-102))", 2, [10]),
  ...block(103, "Mine: ((block-201))", 3, [10]),
  ...page(20, "Rye", 200, 201, 202),
  ...block(200, "It **keeps** for days", 0, [20]),
  ...block(201, "Baked ((block-202))", 1, [20]),
  ...block(202, `![Loaf](data:image/gif;base64,${Buffer.from(PIXEL).toString("base64")})`, 2, [20]),
];

itForAda(
  "the pages of a graph show what they refer to, and what refers to them",
  async ({ application, ada }) => {
    const path = join(application.userDataFolder, "kitchen.edn");
    writeFileSync(path, toEdnBackup(GRAPH));
    await beginImport(ada, "roam-research");
    await ada.fill("File", path);
    await ada.click("button", "Import");
    await ada.read("Added 2 pages");

    await ada.press("Control+3");
    await ada.click("treeitem", /^Bread/);
    await ada.find("checkbox", "Done");
    // The text of block 200, reached through block 101 and shown without its asterisks.
    await ada.find("link", "It keeps for days");
    // It lies in a link to another page.
    await ada.click("button", "Show");
    await ada.find("button", "Show Loaf large");
    await ada.click("button", "Rye");
    await ada.find("heading", "Rye");
    // "Bread" points here by name in block 100 and through blocks in 101 and 103, yet one
    // reference is told.
    await ada.click("DisclosureTriangle", "1 reference to this page");
    await ada.click("link", "Bread");
    await ada.find("heading", "Bread");
  },
);

it("offers to keep a graph up to date only where its backups are on this computer", async () => {
  const home = tempFolder();
  const backups = join(home, ".config/Roam Research/backups/kitchen");
  // The application gets this home folder through HOME, so it takes these backups for those of the
  // computer.
  mkdirSync(backups, { recursive: true });
  const backup = join(backups, "backup-kitchen-2026-01-02-03-04-05.edn");
  const download = join(home, "garden.edn");
  for (const path of [backup, download]) writeFileSync(path, toEdnBackup(GRAPH));
  const application = startApplication({ environment: { HOME: home } });
  const ada = new Person(await application.mainPage());
  await settleIn(ada);
  // The order matters: "garden" goes first, so a source is there already when "kitchen" comes, and
  // that one has to be told to become a new source.
  for (const [name, path] of Object.entries({ garden: download, kitchen: backup })) {
    await beginImport(ada, "roam-research");
    await ada.fill("File", path);
    if (path === backup) await ada.click("radio", /^Make a new source/);
    await ada.fill("Name", name);
    await ada.click("button", "Import");
    await ada.find("link", new RegExp(`^${name}`));
  }
  await ada.find("button", "Keep up to date");
  const offers = (await ada.listNodes()).filter(({ name }) => name === "Keep up to date");
  // Two sources were imported, and the offer may stand for one of them only.
  expect(offers).toHaveLength(1);
  await ada.click("button", "Keep up to date");
  await ada.click("button", "Keep up to date");
  // The offer takes a moment to go away once it is accepted.
  await until(async () => !(await ada.examine("button", "Keep up to date")));
});
