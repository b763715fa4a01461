/*
 * Lets a scripted assistant replace the content of a document and follows what the person gets to
 * see of it. Two lines are first marked as instructions, which the assistant may read but not
 * remove. Its first attempt drops one and is turned down, its second keeps both and waits for
 * permission. The application is then killed, and a new start on the same data must show the
 * tidied document and the earlier one.
 */
import { expect, it, onTestFinished } from "vitest";
import { wait } from "../src/main/libs/wait.ts";
import type { ModelReply } from "../src/main/services/agent/testing/model-reply.ts";
import { ModelServices } from "../src/main/services/agent/testing/model-services.ts";
import { Person } from "./support/person.ts";
import { settleIn } from "./support/settled-in.ts";
import { startApplication } from "./support/start.ts";

/** Longer than a question that has just come ignores clicks. */
const SETTLED_MS = 700;

it("What the assistant tidies away is told before, and stands beside the document afterwards", {
  timeout: 180_000,
}, async () => {
  const tidy = ["Dig", "Be brief", "All is tidy"];
  // The first set of rows lacks "Dig", the second is complete. The order matters: the refusal must
  // come before the attempt that asks the person.
  const replies = [tidy.slice(1), tidy].map((texts): ModelReply => {
    const rows = texts.map((markdown) => ({ markdown }));
    return { calls: [{ name: "project_replaceDocumentContent", input: { rows } }] };
  });
  const services = await ModelServices.start(() => replies.shift() ?? { text: "Done." });
  onTestFinished(() => services.close());
  const { environment } = services;
  const application = startApplication({ environment });
  const ada = new Person(await application.mainPage());
  await settleIn(ada);
  await ada.press("Control+K");
  await ada.type("New project");
  await ada.press("Enter");
  await ada.find("heading", "New project");
  await ada.type("Garden");
  await ada.click("button", "Create");
  await ada.click("textbox", /^Document/);
  const own = ["Dig", "Be brief", "Sow", "Water", "Weed", "Wait", "Harvest", "Cook", "Eat"];
  await ada.type(own.join("\n"));
  // Goes to the first line and one down, so that the command applies to "Be brief".
  await ada.press("Control+Home", "ArrowDown", "Control+K");
  await ada.type("Instruction for the assistant");
  await ada.press("Enter");
  await expect.poll(() => listInstructions(ada)).toEqual(["Be brief"]);
  // One line up is "Dig", which is marked through the menu instead, so both ways are covered.
  await ada.press("ArrowUp");
  await ada.click("button", "More about “Document”");
  await ada.click("menuitemcheckbox", "Instruction for the assistant");
  await expect.poll(() => listInstructions(ada)).toEqual(["Dig", "Be brief"]);

  await ada.click("link", "Ask");
  await ada.click("button", /^May read/);
  await ada.click("checkbox", "Garden");
  await ada.press("Escape");
  await ada.click("textbox", "Message");
  await ada.type("Tidy up my document");
  await ada.press("Enter");
  // Before anything changes, the seven lines that would vanish are listed, from "Sow" to "Eat".
  // "Dig" and "Be brief" stay and so aren't among them.
  await ada.read(own.filter((text) => !tidy.includes(text)).join("\n"));
  expect(services.requests[0]?.sent).toContain("Be brief");
  // The second request carries the result of the first tool call, and with it the reason for the
  // refusal.
  expect(services.requests[1]?.sent).toContain("is an instruction, which only the user can change");
  await wait(SETTLED_MS);
  await ada.click("button", "Allow");
  await ada.read("Done.");
  // Killed without a chance to save on exit, so both the new content and the old must have been
  // stored by now.
  application.process.kill("SIGKILL");
  await application.ended;

  const { userDataFolder } = application;
  const later = new Person(await startApplication({ userDataFolder, environment }).mainPage());
  await later.click("link", "Garden");
  await later.find("textbox", "Document");
  await expect.poll(() => listLines(later)).toEqual(tidy);
  expect(await listInstructions(later)).toEqual(["Dig", "Be brief"]);
  // The former content is a document of its own, named after the time of the change, and must hold
  // all nine lines in their order.
  await later.click("button", /^Document before \d{4}-\d\d-\d\d \d\d:\d\d$/);
  await expect.poll(() => listLines(later)).toEqual(own);
});

const listLines = ({ page }: Person): Promise<string[]> =>
  page.$$eval("[role=textbox] > div", (lines) => lines.map((line) => line.textContent ?? ""));

/**
 * Lines marked as instructions are told apart by their data-edge attribute. Without the mark they
 * would be listed by listLines alone.
 */
const listInstructions = ({ page }: Person): Promise<string[]> =>
  page.$$eval("[role=textbox] > [data-edge]", (lines) => lines.map((line) => line.textContent ?? ""));
