/*
 * Checks what becomes of keys pressed while the main process is halted and can't deliver a
 * conversation. Two conversations are made over IPC, and each is then opened during such a halt:
 * in one Enter comes before the text, in the other after it.
 */
import { expect, it, onTestFinished } from "vitest";
import { AgentIpcChannel } from "../shared/channels/agent.ts";
import { ModelServices } from "../src/main/services/agent/testing/model-services.ts";
import { ask } from "./support/ask.ts";
import { Person } from "./support/person.ts";
import { settleIn } from "./support/settled-in.ts";
import { startApplication } from "./support/start.ts";

it("Enter that comes before a conversation is read sends the message as it stood, or nothing", {
  timeout: 120_000,
}, async () => {
  const services = await ModelServices.start(() => ({ text: "Well said." }));
  onTestFinished(() => services.close());
  const application = startApplication({ environment: services.environment });
  const ada = new Person(await application.mainPage());
  await settleIn(ada);
  for (const prompt of ["Bread", "Cheese"]) await ask(ada.page, AgentIpcChannel.STREAM_CHAT, { prompt });
  await ada.click("link", "Ask");
  await ada.read("Stays on this computer");
  const isAsked = (text: string) => services.requests.some(({ sent }) => sent.includes(text));
  await expect.poll(() => isAsked("Bread") && isAsked("Cheese"), { timeout: 15_000 }).toBe(true);

  /** While the main part tells the window nothing. */
  const writeEarlyIn = async (conversation: string, write: () => Promise<void>) => {
    await ada.find("link", conversation);
    // The window has processes of its own and still takes clicks and keys. The link is looked up
    // beforehand, while the list can still be filled.
    application.process.kill("SIGSTOP");
    try {
      await ada.click("link", conversation);
      await ada.click("textbox", "Message");
      await write();
    } finally {
      // Stands in `finally` because a process left halted after a failed click couldn't react to
      // being closed.
      application.process.kill("SIGCONT");
    }
    await ada.read("Well said.");
    await ada.read("Stays on this computer");
  };
  // The first Enter meets an empty field, so nothing may be sent, and what is typed afterwards has
  // to stay as a draft.
  await writeEarlyIn("Bread", async () => {
    await ada.press("Enter");
    await ada.type("My diary");
    await ada.press("Enter");
    await ada.type(" says");
  });
  await writeEarlyIn("Cheese", async () => {
    await ada.type("With wine");
    await ada.press("Enter");
  });
  await expect.poll(() => isAsked("With wine"), { timeout: 15_000 }).toBe(true);
  // Comes after “With wine” has arrived, so a message wrongly sent from “Bread”, which was written
  // earlier, has had time to show up.
  expect(isAsked("My diary")).toBe(false);
  await ada.click("link", "Bread");
  await expect
    .poll(() => ada.examine("textbox", "Message"), { timeout: 15_000 })
    .toMatchObject({ value: "My diary says" });
});
