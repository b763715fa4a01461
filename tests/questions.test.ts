/*
 * Lets agents ask for permission and checks that only a deliberate answer counts. An application
 * entry made for the test raises the questions on a signal and prints what the agents did, so each
 * step is checked in the window, in the pending requests or in the output. The second signal
 * depends on the first round, where one agent was given a lasting permission.
 */
import { join } from "node:path";
import { expect, it } from "vitest";
import type { PendingHITLRequests } from "../shared/agent/hitl-request.ts";
import { AgentIpcChannel } from "../shared/channels/agent.ts";
import { ask } from "./support/ask.ts";
import { Person } from "./support/person.ts";
import { settleIn } from "./support/settled-in.ts";
import { startApplication } from "./support/start.ts";
import { until } from "./support/until.ts";

/** Longer than a question that has just come ignores clicks. */
const SETTLED_MS = 700;

it("A person decides what agents do", { timeout: 120_000 }, async () => {
  const application = startApplication({ entry: join(import.meta.dirname, "support/asking-agents.ts") });
  const ada = new Person(await application.mainPage());
  await settleIn(ada);
  const settle = () => new Promise((resolve) => setTimeout(resolve, SETTLED_MS));
  // Searches all output since the start, so a text that was printed earlier is found at once.
  const hear = (text: string) => until(() => application.output.includes(text));
  const questions = async () => {
    const answer = (await ask(ada.page, AgentIpcChannel.HITL_GET_PENDING, {})) as {
      data: PendingHITLRequests;
    };
    return answer.data.requests;
  };

  application.process.kill("SIGUSR2");
  await ada.read("2 questions wait for your answer");
  // Planted before the questions are opened, so that it presses Allow the moment the button
  // appears.
  await ada.page.evaluate(clickAsSoonAsThere, "Allow");
  await ada.click("link", "2 questions");
  await ada.find("article", "Send letter");
  await ada.press("Enter", "Space");
  // Nothing is allowed by a click that was meant for something else, or by typing on.
  expect(await questions()).toHaveLength(2);

  await settle();
  await ada.click("checkbox", "Always allow “Send letter”");
  const [, ofProject] = await ada.page.$$("article");
  // The second article is the question of the project's agent, and its last button is the one that
  // allows.
  const allow = (await ofProject!.$$("button")).at(-1)!;
  // The second click must not fall on the question that moves up into this place. One question has
  // to remain.
  await allow.click({ count: 2 });
  await hear("SENT to Cy");
  expect(await questions()).toHaveLength(1);

  await settle();
  await ada.click("button", "Refuse");
  // Typed right after refusing, as the reason that the agent then gets to hear.
  await ada.type("Write to Di instead");
  await ada.press("Enter");
  await hear("Write to Di instead");
  await ada.read("Nothing waits for you");
  expect(application.output).not.toContain("SENT to Bo");

  // The project's agent needs no answer any more.
  application.process.kill("SIGUSR2");
  await ada.read("Questions (1)");
  const [{ id: requestId } = { id: "" }] = await questions();
  // Withdraws the question over the channel, without a person's answer, and the window has to
  // notice.
  await ask(ada.page, AgentIpcChannel.HITL_CANCEL, { requestId });
  await ada.read("Nothing waits for you");

  await ada.click("link", "Settings");
  await ada.click("link", "Assistant");
  await ada.click("button", "Have Moving ask again: Send letter");
  // The heading goes away with the last lasting permission, and only one was given.
  await until(async () => !(await ada.examine("heading", "Always allowed")));
});

/**
 * Runs inside the page, so it can use nothing but its argument and what the page itself offers. It
 * stops watching after the first buttons it has clicked, and so cannot disturb the real answers
 * later.
 */
function clickAsSoonAsThere(label: string): void {
  const changes = new MutationObserver(() => {
    const buttons = [...document.querySelectorAll("button")].filter((button) => button.textContent === label);
    for (const button of buttons) button.click();
    if (buttons.length > 0) changes.disconnect();
  });
  changes.observe(document.body, { childList: true, subtree: true });
}
