/*
 * Has the assistant remember a fact and forget it again, and moves conversations between the list,
 * kept copies and a file. A test service plays the model and takes its answers from the replies
 * queue, so replies must be added in the order in which the requests will come. The later steps
 * rely on the copy and the file made before the fact was forgotten.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { expect, it, onTestFinished } from "vitest";
import { tempFolder } from "../src/main/libs/testing/temp-folder.ts";
import type { ModelReply } from "../src/main/services/agent/testing/model-reply.ts";
import { ModelServices } from "../src/main/services/agent/testing/model-services.ts";
import { Person } from "./support/person.ts";
import { settleIn } from "./support/settled-in.ts";
import { startApplication } from "./support/start.ts";
import { until } from "./support/until.ts";

/** Longer than a question that has just come ignores clicks. */
const SETTLED_MS = 700;

it("A person sees what the assistant remembers, has it forget, and goes back to earlier conversations", {
  timeout: 180_000,
}, async () => {
  const fact = { category: "preference", content: "Likes short answers" };
  // The first reply calls a tool, which waits for the user's consent; the second follows once the
  // tool has run.
  const replies: (ModelReply | Promise<ModelReply>)[] = [
    { calls: [{ name: "memory_remember", input: fact }] },
    { text: "I will." },
  ];
  // Requests beyond the queue get a fixed text, so an extra one doesn't fail.
  const services = await ModelServices.start(() => replies.shift() ?? { text: "Fine." });
  onTestFinished(() => services.close());
  const folder = tempFolder();
  const dialogs = join(folder, "dialogs.json");
  const exported = join(folder, "exported.json");
  // Both dialogs name the same file, so what is saved is later read back.
  writeFileSync(
    dialogs,
    JSON.stringify({ "Export conversations": [exported], "Import conversations": [exported] }),
  );
  const application = startApplication({
    environment: { ...services.environment, KESTRUNE_E2E_DIALOGS: dialogs },
  });
  const ada = new Person(await application.mainPage());
  await settleIn(ada);
  await ada.click("link", "Ask");
  await ada.click("textbox", "Message");
  await ada.type("Be brief from now on");
  await ada.press("Enter");
  await ada.find("button", "Allow");
  await setTimeout(SETTLED_MS);
  await ada.click("button", "Allow");
  await ada.read("I will.");

  await ada.click("link", "Settings");
  await ada.click("link", "Assistant");
  await ada.read("Likes short answers");
  await ada.click("button", "Keep a copy");
  await ada.read("1 conversation, kept on");
  await ada.click("button", "Save to a file");
  await ada.read("Saved 1 conversation to the file");
  await ada.click("button", "Forget: Likes short answers");
  await ada.read("Nothing yet. Tell it");

  const answer = Promise.withResolvers<ModelReply>();
  // The queue is empty by now, so the next request gets this promise, and the answer stays open
  // until the test resolves it. That holds the conversation in the waiting state in which putting
  // a copy back is refused.
  replies.push(answer.promise);
  await ada.click("link", "Ask");
  await ada.click("link", "New");
  await ada.click("textbox", "Message");
  await ada.type("What is a fjord?");
  await ada.press("Enter");
  await ada.read("Working on it");
  await ada.click("link", "Settings");
  await ada.click("link", "Assistant");
  await ada.click("button", /^Put back/);
  await ada.click("button", "Put back");
  await ada.read("still waits for its answer");
  await ada.click("button", "Cancel");
  answer.resolve({ text: "Fine." });
  await ada.click("link", "Ask");
  await ada.click("link", /^What is a fjord/);
  await ada.read("Fine.");
  await ada.click("link", "Settings");
  await ada.click("link", "Assistant");
  await ada.click("button", /^Put back/);
  await ada.read("It replaces 2 conversations with Kestrune Assistant");
  await ada.read("What is a fjord?");
  await ada.click("button", "Put back");
  // The copy put back had one conversation; two means that the state it replaced was itself kept
  // as a copy.
  await ada.read("2 conversations, kept on");
  await ada.click("link", "Ask");
  await ada.find("link", /^Be brief/);
  // examine tells what is there at the moment, so it is repeated until the list has changed.
  await until(async () => !(await ada.examine("link", /^What is a fjord/)));
  // The conversation that was open last is gone, and a new one takes its place.
  await ada.read("What would you like to know?");
  await ada.click("link", /^Be brief/, "right");
  await ada.click("menuitem", "Delete");
  await ada.read("A kept copy of your conversations still holds it.");
  await ada.click("link", "Kept copies");
  await ada.read("2 conversations, kept on");

  await ada.click("button", "Read from a file");
  await ada.read("Added 1 conversation from the file");
  // The file was saved before the fact was forgotten, yet reading it must not bring the fact back.
  expect(await ada.examine("button", /^Forget/)).toBeUndefined();
});
