/*
 * Writes a small Messages database, imports its folder, then adds a message and imports the same
 * folder again. The connection stays open in between, so the second import meets a database that
 * has grown since the first. The chat on the page has to show the reaction and the link to the
 * answered message, and in the end the added message.
 */
import { join } from "node:path";
import { writeFiles } from "../src/main/features/import-v2/framework/testing/write-files.ts";
import {
  addMessages,
  archiveText,
  messagesTime,
  writeMessages,
} from "../src/main/features/import-v2/plugins/imessage/testing/write-messages.ts";
import { PIXEL } from "../src/main/features/import-v2/plugins/word/testing/write-docx.ts";
import { beginImport } from "./support/begin-import.ts";
import { itForAda } from "./support/settled-in.ts";

/**
 * Takes one digit only: 5 gives 10:05, while 10 would give the invalid 10:010.
 */
const at = (minute: number) => ({ date: messagesTime(`2024-05-01T10:0${minute}:00Z`) });

itForAda("Chats of Messages are read as on the phone, and kept up to date", async ({ application, ada }) => {
  const folder = join(application.userDataFolder, "Messages");
  // The database names this file under `~/Library/Messages`, but it lies in the folder chosen for
  // the import.
  writeFiles(folder, { "Attachments/a.gif": PIXEL });
  // Three rows make two messages, as the third is a reaction to `m2`, shown as a heart. `m2` is
  // the person's own, answers `m1` through `thread_originator_guid`, and begins with U+FFFC, the
  // character that holds the place of its attachment.
  const database = writeMessages(join(folder, "chat.db"), {
    handles: [{ ROWID: 1, id: "ann@example.org", service: "iMessage" }],
    chats: [{ ROWID: 1, guid: "choir", style: 43, display_name: "Choir", handles: [1] }],
    messages: [
      {
        ROWID: 1,
        chat: 1,
        guid: "m1",
        handle_id: 1,
        ...at(0),
        attributedBody: archiveText("Who brings the cake?"),
      },
      {
        ROWID: 2,
        chat: 1,
        guid: "m2",
        handle_id: 0,
        is_from_me: 1,
        ...at(1),
        thread_originator_guid: "m1",
        attributedBody: archiveText("\uFFFCI do!"),
        cache_has_attachments: 1,
      },
      {
        ROWID: 3,
        chat: 1,
        guid: "r1",
        handle_id: 1,
        ...at(2),
        text: "Loved “I do!”",
        associated_message_guid: "p:1/m2",
        associated_message_type: 2000,
      },
    ],
    attachments: [
      {
        ROWID: 1,
        message: 2,
        guid: "a1",
        filename: "~/Library/Messages/Attachments/a.gif",
        mime_type: "image/gif",
        transfer_state: 5,
      },
    ],
  });
  await beginImport(ada, "imessage");
  await ada.fill("File or folder", folder);
  await ada.see("Show the names of your contacts");
  await ada.click("button", "Import");
  await ada.read("Added 1 chat");

  await ada.press("Control+3");
  await ada.click("treeitem", /^Choir/);
  await ada.see("I do!");
  await ada.see("❤️");
  await ada.find("link", "Go to the message that this answers");

  // Only the row with the new message is written; the chat and the sender are those from before.
  addMessages(database, {
    messages: [
      { ROWID: 4, chat: 1, guid: "m4", handle_id: 1, ...at(5), attributedBody: archiveText("Thank you!") },
    ],
  });
  await beginImport(ada, "imessage");
  await ada.fill("File or folder", folder);
  // The folder is known by now, so the button says "Update" where it said "Import".
  await ada.click("button", "Update");
  await ada.read("Added 1");
  await ada.press("Control+3");
  await ada.click("treeitem", /^Choir/);
  await ada.see("Thank you!");
  database.close();
});
