/*
 * Drops exports on the window as zips and plain files, and checks which source each one ends up
 * in. The files are made on the spot, with contents that differ just enough to tell by the counts
 * what was merged. Covered are exports of different services dropped together, newer exports
 * matched to a source by their account, several first exports of one account with a damaged one
 * among them, and a format that is turned down with advice.
 */
import { mkdirSync, readFileSync, utimesSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect } from "vitest";
import { pack } from "../src/main/features/import-v2/archives/testing/pack.ts";
import { tempFolder } from "../src/main/libs/testing/temp-folder.ts";
import { writeChatGptExport } from "./support/chatgpt-export.ts";
import { itForAda } from "./support/settled-in.ts";

/**
 * A mailbox of one message: the line beginning with “From ” and no colon opens it, and the empty
 * line parts the headers from the body.
 */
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
/**
 * Each datom reads entity, attribute, value, transaction. Entity 1 is the page “Boats”, and its
 * child, entity 2, is the block “A dinghy”.
 */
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
    // The name of this zip says nothing of ChatGPT, so the export has to be recognized by what is
    // in it.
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

itForAda(
  "Newer exports that are dropped together go on with the source of their account, or ask for it",
  async ({ ada }) => {
    const folder = tempFolder();
    // An export holds 7 conversations and the further ones, so 3 further make 10. Each call
    // overwrites the same conversations.json, which is why its content is packed before the path
    // is returned. Only with a user does the zip tell its account.
    const write = (name: string, furtherCount: number, user?: string) => {
      writeChatGptExport(folder, furtherCount);
      const content = readFileSync(join(folder, "conversations.json"));
      const account = user ? [{ name: "user.json", content: JSON.stringify({ id: user }) }] : [];
      writeFileSync(join(folder, name), pack({ name: "conversations.json", content }, ...account));
      return join(folder, name);
    };
    await ada.drop(write("chats.zip", 0));
    await ada.click("button", "Import");
    await ada.read("Added 7 conversations");

    await ada.drop(write("may.zip", 1, "ann"));
    await ada.click("radio", /^Make a new source/);
    await ada.fill("Name", "Ann’s chats");
    await ada.click("button", "Import");
    await ada.read("Added 8 conversations");

    // By now there are two sources of ChatGPT. The account “ann” leads june.zip to hers, but
    // unnamed.zip tells no account, so the person has to choose before the import can begin.
    await ada.drop(write("june.zip", 3, "ann"), write("unnamed.zip", 5));
    await ada.read("Update “Ann’s chats”");
    await ada.read("Where should it go?");
    expect(await ada.examine("button", "Import all 2")).toMatchObject({ disabled: true });
    await ada.read("First say where each goes.");
    await ada.click("combobox", "Where “unnamed.zip” goes");
    await ada.click("option", "Update “ChatGPT”");
    await ada.click("button", "Import all 2");
    await ada.read("10 conversations");
    await ada.read("12 conversations");
    // The name that a needless further source would have got.
    expect(await ada.examine("link", /^ChatGPT 2/)).toBeUndefined();

    // A single export with a known account needs no question: the update is offered at once and
    // leads to 7 + 4 = 11.
    await ada.drop(write("july.zip", 4, "ann"));
    await ada.click("button", "Update");
    await ada.read("11 conversations");
  },
);

itForAda(
  "The first exports of one account make one source together, also if one of them is damaged",
  async ({ ada }) => {
    const folder = tempFolder();
    // The title is also the id of a conversation, so “Tea” in several exports is one and the same.
    const write = (month: number, titles: readonly string[], isDamaged = false) => {
      const conversations = titles.map((name) => ({
        uuid: name,
        name,
        created_at: "2024-05-01T10:00:00Z",
        updated_at: "2024-05-01T10:00:00Z",
        chat_messages: [
          { uuid: `${name}-1`, sender: "human", text: name, created_at: "2024-05-01T10:00:00Z" },
        ],
      }));
      const path = join(folder, `${month}.zip`);
      const files = {
        "conversations.json": conversations,
        "users.json": [{ uuid: "ann", full_name: "Ann" }],
      };
      // A damaged export loses the last 40 characters of its conversations, which breaks the JSON.
      // Its users.json stays whole, so the account can still be read.
      const entries = Object.entries(files).map(([name, records]) => ({
        name,
        content: JSON.stringify(records).slice(
          0,
          isDamaged && name === "conversations.json" ? -40 : undefined,
        ),
      }));
      writeFileSync(path, pack(...entries));
      // Gives the files an order in time by their month. Months count from zero in Date, so 6 is
      // July, but only the order matters.
      utimesSync(path, new Date(2024, month), new Date(2024, month));
      return path;
    };
    await ada.drop(write(6, ["Tea", "Milk"]), write(5, ["Tea", "Coffee"]), write(4, ["Tea"], true));
    await ada.read("Together with “4.zip”");
    await ada.click("button", "Import all 3");
    await ada.read("The file breaks off");
    // Tea, Milk and Coffee from the two whole exports. Tea counts once, and 4.zip has added
    // nothing yet.
    await ada.find("link", /^Claude.* 3/);

    // Once that is whole, it goes there as well.
    write(4, ["Tea", "Cocoa"]);
    // The file was replaced under the same path, so trying again reads the whole one and Cocoa
    // makes four.
    await ada.click("button", "Try again");
    await ada.find("link", /^Claude.* 4/);
    // Neither a second source of Claude nor one named after a zip may have come up.
    expect(await ada.examine("link", /^(Claude 2|4|5|6)/)).toBeUndefined();
  },
);

itForAda("Roam’s JSON is answered with what to export instead", async ({ ada }) => {
  const pages = [{ title: "Boats", "edit-time": 1, children: [{ string: "A dinghy", uid: "dinghy" }] }];
  const path = join(tempFolder(), "Graph.json");
  writeFileSync(path, JSON.stringify(pages));
  await ada.drop(path);
  await ada.read("This is Roam's JSON. In Roam's Export All, choose EDN.");
});
