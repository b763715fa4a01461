import { writeFileSync } from "node:fs";
import { join } from "node:path";
import {
  ANN,
  block,
  page,
  toEdnBackup,
} from "../src/main/features/import-v2/plugins/roam-research/testing/roam-graph.ts";
import { PIXEL } from "../src/main/features/import-v2/plugins/word/testing/write-docx.ts";
import { beginImport } from "./support/begin-import.ts";
import { itForAda } from "./support/settled-in.ts";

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
    await ada.find("link", "It keeps for days");
    // It lies in a link to another page.
    await ada.click("button", "Show");
    await ada.find("button", "Show Loaf large");
    await ada.click("button", "Rye");
    await ada.find("heading", "Rye");
    await ada.click("DisclosureTriangle", "1 reference to this page");
    await ada.click("link", "Bread");
    await ada.find("heading", "Bread");
  },
);
