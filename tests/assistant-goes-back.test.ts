import { globSync, rmSync } from "node:fs";
import { basename, join } from "node:path";
import { it, onTestFinished } from "vitest";
import { writeFiles } from "../src/main/features/import-v2/framework/testing/write-files.ts";
import { tempFolder } from "../src/main/libs/testing/temp-folder.ts";
import { wait } from "../src/main/libs/wait.ts";
import type { ModelReply } from "../src/main/services/agent/testing/model-reply.ts";
import { ModelServices } from "../src/main/services/agent/testing/model-services.ts";
import { beginImport } from "./support/begin-import.ts";
import { Person } from "./support/person.ts";
import { settleIn } from "./support/settled-in.ts";
import { startApplication } from "./support/start.ts";

/** Longer than a question that has just come ignores clicks. */
const SETTLED_MS = 700;

it("The assistant brings back what was deleted once the person has read what that changes, and no schedule undoes it", {
  timeout: 180_000,
}, async () => {
  const replies: ModelReply[] = [];
  const services = await ModelServices.start(() => replies.shift() ?? { text: "Done." });
  onTestFinished(() => services.close());
  const application = startApplication({ environment: services.environment });
  const ada = new Person(await application.mainPage());
  await settleIn(ada);
  const folder = join(tempFolder(), "Diary");
  writeFiles(folder, { "monday.md": "# Monday\n\nWe sailed.", "tuesday.md": "# Tuesday\n\nIt rained." });
  await beginImport(ada, "filesystem");
  await ada.find("heading", /^Import from/);
  await ada.drop(folder);
  await ada.click("button", "Import");
  await ada.read("Added");
  rmSync(join(folder, "tuesday.md"));
  writeFiles(folder, { "friday.md": "# Friday\n\nFish." });
  await ada.click("link", /^Diary/, "right");
  await ada.click("menuitem", "Update now");
  await ada.click("button", "Update");
  await ada.read("removed 1");
  await ada.click("link", /^Diary/, "right");
  await ada.click("menuitem", "About");
  await ada.click("button", "Keep up to date");
  await ada.click("button", "Keep up to date");
  await ada.find("button", "Run Update of “Diary” now");

  const [datastore = ""] = globSync(join(application.userDataFolder, "vaults-data/*/datastores/*"));
  const target = { vaultId: basename(join(datastore, "../..")), datastoreGuid: basename(datastore) };
  replies.push({ calls: [{ name: "datastore_rewind", input: { ...target, targetSequence: 1 } }] });
  await ada.click("link", "Ask");
  await ada.click("textbox", "Message");
  await ada.type("Bring back the notes that I deleted");
  await ada.press("Enter");
  await ada.read("Its schedule is paused.");
  await ada.read("This can be undone.");
  await wait(SETTLED_MS);
  await ada.click("button", "Allow");
  await ada.read("Done.");

  await ada.click("link", /^Diary/, "right");
  await ada.click("menuitem", "About");
  await ada.read("Taken back");
  await ada.read("Paused");
  await ada.click("link", /^Diary/);
  await ada.read("Tuesday");
});
