/*
 * Imports a chat, updates it three times and then frees the space that older copies take. Each
 * import or update leaves an event folder with its files, and the test counts these folders to
 * know when an update is through. After the cleaning, one full copy has to remain, the newest,
 * while every earlier state can still be previewed for going back.
 */
import { existsSync, globSync, truncateSync } from "node:fs";
import { basename, join } from "node:path";
import { expect } from "vitest";
import { DatastoreIpcChannel } from "../shared/channels/datastore.ts";
import {
  addMessages,
  archiveText,
  writeMessages,
} from "../src/main/features/import-v2/plugins/imessage/testing/write-messages.ts";
import { ask } from "./support/ask.ts";
import { beginImport } from "./support/begin-import.ts";
import { itForAda } from "./support/settled-in.ts";

/**
 * With the import itself this makes four events, numbered 1 to 4.
 */
const UPDATES = 3;

/**
 * Everything that tells messages apart comes from ROWID: 101 gives the guid "m101" and the date
 * 1.01e14, so later messages also have later dates. The first import uses 1 to 100, and the
 * updates go on from 101.
 */
const makeMessage = (ROWID: number, text: string) => ({
  ROWID,
  chat: 1,
  guid: `m${ROWID}`,
  handle_id: 1,
  date: ROWID * 1e12,
  attributedBody: archiveText(text),
});

itForAda(
  "A source that is often updated can do with one copy, and still goes back to all its states",
  { timeout: 120_000 },
  async ({ application, ada }) => {
    const folder = join(application.userDataFolder, "Messages");
    const database = writeMessages(join(folder, "chat.db"), {
      handles: [{ ROWID: 1, id: "ann@example.org", service: "iMessage" }],
      chats: [{ ROWID: 1, guid: "choir", style: 43, display_name: "Choir", handles: [1] }],
      messages: Array.from({ length: 100 }, (_, index) =>
        makeMessage(index + 1, `Verse ${index}. ${"La la. ".repeat(100)}`),
      ),
    });
    await beginImport(ada, "imessage");
    await ada.fill("File or folder", folder);
    await ada.click("button", "Import");
    await ada.read("Added 1 chat");
    await ada.click("link", /^iMessage/, "right");
    await ada.click("menuitem", "About");
    await ada.click("button", "Keep up to date");
    await ada.click("button", "Keep up to date");

    const [datastore] = globSync(join(application.userDataFolder, "vaults-data/*/datastores/*"));
    // Counts the event folders that have a file of this name.
    const countHaving = (name: string) => globSync(join(datastore!, "events/*", name)).length;
    for (let update = 1; update <= UPDATES; update += 1) {
      addMessages(database, { messages: [makeMessage(100 + update, `Encore ${update}`)] });
      await ada.click("button", /^Run Update of .* now/);
      // After the first update two folders have their metadata, that of the import and that of the
      // update. Waiting for it keeps the next message from slipping into an update that is still
      // running.
      await expect.poll(() => countHaving("metadata.json"), { timeout: 20_000 }).toBe(update + 1);
    }
    database.close();
    // An update is told as done a moment before it has put its files away.
    await expect
      .poll(() => ask(ada.page, DatastoreIpcChannel.VERIFY_CHAINS_NOW, {}), { timeout: 20_000 })
      .toMatchObject({ data: { skippedBusy: false } });
    await ada.find("button", /^Run Update of .* now/);
    const copy = join(datastore!, "events/1/data/chat.db");
    // Makes the file longer, not shorter: its length becomes 6 GB and the added part reads as
    // zeros. Where the file system keeps such gaps unwritten, this takes hardly any space on the
    // disk.
    truncateSync(copy, 6e9);
    await ada.page.reload();
    await ada.find("link", "Imported 1 chat");

    await ada.read("The copies of “iMessage” take 6 GB");
    await ada.click("button", "Free space");
    await ada.find("checkbox", /^Also the older copies of what you imported/);
    await ada.click("button", /^Free up to/);
    await ada.read("Freed");
    // Of the four events, one still has its database and one its blocks.
    expect([countHaving("data/chat.db"), countHaving("blocks.csv")]).toEqual([1, 1]);
    expect(existsSync(join(datastore!, "events", String(UPDATES + 1), "data/chat.db"))).toBe(true);

    // The path ends in the vault, "datastores" and the datastore, so two steps up is the vault's
    // folder.
    const source = { vaultId: basename(join(datastore!, "../..")), datastoreGuid: basename(datastore!) };
    // Events 1 to 3 no longer have a database of their own, yet going back to each has to change
    // the one chat and remove none.
    for (let targetSequence = 1; targetSequence <= UPDATES; targetSequence += 1) {
      const preview = await ask(ada.page, DatastoreIpcChannel.PREVIEW_REWIND, { ...source, targetSequence });
      expect(preview).toMatchObject({ data: { changing: { count: 1 }, leaving: { count: 0 } } });
    }
  },
);
