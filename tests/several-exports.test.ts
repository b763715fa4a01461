import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { pack } from "../src/main/features/import-v2/archives/testing/pack.ts";
import { tempFolder } from "../src/main/libs/testing/temp-folder.ts";
import { writeChatGptExport } from "./support/chatgpt-export.ts";
import { itForAda } from "./support/settled-in.ts";

const MAIL = [
  "From ann@example.org Mon Jan  1 10:00:00 2024",
  "From: Ann <ann@example.org>",
  "To: ada@example.org",
  "Subject: Regatta",
  "Date: Mon, 1 Jan 2024 10:00:00 +0000",
  "",
  "Bring the boat.",
  "",
].join("\n");
const GRAPH = `#datascript/DB {:schema {:block/uid {:db/unique :db.unique/identity}, :block/children
  {:db/cardinality :db.cardinality/many, :db/valueType :db.type/ref}},
  :datoms [[1 :node/title "Boats" 5] [1 :block/uid "boats" 5] [1 :block/children 2 5]
  [2 :block/uid "dinghy" 5] [2 :block/string "A dinghy" 5] [2 :block/order 0 5]]}`;

itForAda(
  "Exports that are dropped together, as they were downloaded, are sources after one click",
  async ({ ada }) => {
    const folder = tempFolder();
    const chats = join(folder, "chats");
    mkdirSync(chats);
    writeChatGptExport(chats);
    const conversations = {
      name: "conversations.json",
      content: readFileSync(join(chats, "conversations.json")),
    };
    writeFileSync(join(folder, "a7f3-2024.zip"), pack(conversations));
    writeFileSync(join(folder, "INBOX"), MAIL);
    writeFileSync(join(folder, "Roam-Export.zip"), pack({ name: "boats.edn", content: GRAPH }));

    await ada.drop(...["a7f3-2024.zip", "INBOX", "Roam-Export.zip"].map((name) => join(folder, name)));
    await ada.click("button", "Import all 3");
    for (const name of ["ChatGPT", "Mail archive", "Roam Research"])
      await ada.find("link", new RegExp(`^${name}`));
    await ada.read("Added 7 conversations");
    await ada.read("Added 1 message");
    await ada.read("Added 1 page");
  },
);

itForAda("Roam’s JSON is answered with what to export instead", async ({ ada }) => {
  const pages = [{ title: "Boats", "edit-time": 1, children: [{ string: "A dinghy", uid: "dinghy" }] }];
  const path = join(tempFolder(), "Graph.json");
  writeFileSync(path, JSON.stringify(pages));
  await ada.drop(path);
  await ada.read("This is Roam's JSON. In Roam's Export All, choose EDN.");
});
