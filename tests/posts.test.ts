/*
 * Writes a small archive of posts and messages, imports it, and reads it back in the window. The
 * posts lie out of order in the archive, so the thread has to be put together from what each reply
 * answers.
 */
import { join } from "node:path";
import { expect } from "vitest";
import { writeFiles } from "../src/main/features/import-v2/framework/testing/write-files.ts";
import {
  PICTURE,
  rawConversation,
  rawMessage,
  rawTweet,
  writeArchive,
} from "../src/main/features/import-v2/plugins/x-twitter/testing/sample-archive.ts";
import { beginImport } from "./support/begin-import.ts";
import { itForAda } from "./support/settled-in.ts";

/**
 * The user answered is 12, the id of the archive's own account, so such a post continues the
 * person's own thread.
 */
const reply = (id: string, answered: string, full_text: string) =>
  rawTweet(id, { full_text, in_reply_to_status_id_str: answered, in_reply_to_user_id_str: "12" });

itForAda("Posts of an archive are read with their threads", async ({ application, ada }) => {
  const archive = join(application.userDataFolder, "twitter-2024");
  writeFiles(archive, { "Your archive.html": "<html></html>" });
  writeArchive(archive, {
    "account.js": [{ account: { accountId: "12", username: "ann" } }],
    "tweets.js": [
      reply("103", "102", "And last, bake it."),
      rawTweet("200", { full_text: "Ferries &amp; trains" }),
      reply("102", "101", "Then let it rise."),
      rawTweet("101", { full_text: "How to make bread: knead it." }),
    ],
    "tweets_media/101-a.png": PICTURE,
    "direct-messages.js": [rawConversation("12-34", rawMessage("5", { text: "See you on Friday." }))],
  });
  await beginImport(ada, "x-twitter");
  await ada.fill("Export", archive);
  await ada.click("button", "Import");
  // Posts 101, 102 and 103 make one entry as a thread; post 200 and the conversation are the other
  // two. The file is the picture.
  await ada.read("Added 3 entries and 1 file");

  await ada.press("Control+3");
  await ada.click("treeitem", /^Main Feed/);
  // The archive holds the ampersand as an entity, which has to be decoded.
  await ada.see("Ferries & trains");
  await ada.click("button", "Show the thread of 3 posts");
  const thread = await ada.find("region", "Thread");
  // The s flag lets the dots run across line breaks, so just the order of the three posts counts.
  expect(await thread.evaluate(({ textContent }) => textContent)).toMatch(/knead it.*let it rise.*bake it/s);

  await ada.click("treeitem", /^Direct Messages/);
  await ada.press("ArrowRight");
  await ada.click("treeitem", /^Conversation with/);
  await ada.see("See you on Friday.");
});
