import { setTimeout } from "node:timers/promises";
import { expect, it, onTestFinished } from "vitest";
import type { ModelReply } from "../src/main/services/agent/testing/model-reply.ts";
import { ModelServices } from "../src/main/services/agent/testing/model-services.ts";
import { importNotes } from "./support/import-notes.ts";
import { Person } from "./support/person.ts";
import { settleIn } from "./support/settled-in.ts";
import { startApplication } from "./support/start.ts";
import { until } from "./support/until.ts";

/** Longer than a question that has just come ignores clicks. */
const SETTLED_MS = 700;

it("The history tells what the assistant has changed, leads there, and keeps to its vault", {
  timeout: 180_000,
}, async () => {
  const replies: ModelReply[] = [
    { calls: [{ name: "project_create", input: { name: "Moving" } }] },
    { calls: [{ name: "datastore_rename", input: { id: 1, newName: "Old letters" } }] },
    { calls: [{ name: "project_archive", input: { projectId: 77 } }] },
    { text: "All is tidy." },
  ];
  const services = await ModelServices.start(() => replies.shift() ?? { text: "Yes." });
  onTestFinished(() => services.close());
  const { environment } = services;
  const application = startApplication({ environment });
  const ada = new Person(await application.mainPage());
  await settleIn(ada);
  await importNotes(ada, "Letters", { "bo.md": "The flat has a view of the harbour." });
  await ada.click("link", "Ask");
  await ada.click("textbox", "Message");
  await ada.type("Tidy up");
  await ada.press("Enter");
  while (replies.length > 0) {
    await setTimeout(SETTLED_MS);
    // One that was answered just now is gone before it can be clicked again.
    if (await ada.examine("button", "Allow")) await ada.click("button", "Allow").catch(() => undefined);
  }
  await ada.read("All is tidy.");
  await ada.page.close({ runBeforeUnload: true });
  await application.ended;

  const { userDataFolder } = application;
  const later = new Person(await startApplication({ userDataFolder, environment }).mainPage());
  await later.click("link", "Activity");
  await later.read("Renamed by Kestrune Assistant. It was “Letters”");
  expect(await later.examine("link", /put away/)).toBeUndefined();
  await later.click("link", /^Moving Project created by Kestrune Assistant/);
  await later.find("radio", "Documents");
  await later.click("link", "Activity");
  await later.click("link", /^Old letters Renamed/);
  await later.find("heading", "Old letters");
  await later.click("link", "Activity");
  await later.click("link", "Asked for in “Tidy up”");
  await later.read("All is tidy.");

  await later.click("link", /^Tidy up/, "right");
  await later.click("menuitem", "Delete");
  await later.click("button", "Delete conversation");
  await until(async () => !(await later.examine("link", /^Tidy up/)));
  await later.click("link", "Activity");
  await later.find("link", /^Moving Project created by Kestrune Assistant/);
  expect(await later.examine("link", /Asked for/)).toBeUndefined();

  await later.click("button", "Vault: My Vault");
  await later.click("menuitem", "New vault");
  await later.fill("Name", "Garden");
  await later.click("button", "Create vault");
  await later.find("button", "Vault: Garden");
  await later.click("link", "Activity");
  await later.read("No history yet");
});
