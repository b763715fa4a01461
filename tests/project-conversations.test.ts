/*
 * Checks what a project's conversation is given to read by looking at the requests that reach a
 * scripted model service. The project first covers one source, then also the passages with certain
 * words, then a second source as a whole. After each change the person lets the conversation see
 * more, goes back to it and asks again. The text of the last request shows which passages got
 * through.
 */
import { expect, it, onTestFinished } from "vitest";
import { ModelServices } from "../src/main/services/agent/testing/model-services.ts";
import { importNotes } from "./support/import-notes.ts";
import { Person } from "./support/person.ts";
import { settleIn } from "./support/settled-in.ts";
import { startApplication } from "./support/start.ts";

// The scripted model searches until "call_" occurs at least twice for each "Look for" in the
// request. With one question and no call yet, 1 > 2 fails and it searches; with two occurrences, 3
// > 2 holds and it answers. Each question therefore has to contain "Look for".
it("A project's conversation reads what the window shows, as soon as the person lets it", {
  timeout: 180_000,
}, async () => {
  // Each question is looked up once.
  const services = await ModelServices.start(({ sent }) =>
    sent.split("call_").length > 2 * sent.split("Look for").length - 2
      ? { text: "All is said [S1]." }
      : { calls: [{ name: "vault_search_lexical", input: { query: "harbour" } }] },
  );
  onTestFinished(() => services.close());
  const ada = new Person(await startApplication({ environment: services.environment }).mainPage());
  await settleIn(ada);
  await importNotes(ada, "Letters", { "bo.md": "The flat has a view of the harbour." });
  await importNotes(ada, "Diary", {
    "monday.md": "The harbour was closed.\n\nDinner with the harbour master.",
  });
  await ada.press("Control+K");
  await ada.type("New project");
  await ada.press("Enter");
  await ada.find("heading", "New project");
  await ada.type("Moving");
  await ada.click("checkbox", "Letters");
  await ada.click("button", "Create");
  await ada.read("Covers: “Letters”");
  await ada.click("textbox", /^Document/);
  await ada.type("The rent is at most 900.");

  const ask = async (question: string) => {
    const count = services.requests.length;
    await ada.click("textbox", "Message");
    await ada.type(question);
    await ada.press("Enter");
    // Waits for two new requests at least: one that leads to the search, and one that brings its
    // result. The last one is what the checks need.
    await expect.poll(() => services.requests.length, { timeout: 15_000 }).toBeGreaterThan(count + 1);
    await ada.find("button", "Send");
    return services.requests.at(-1)!.sent;
  };
  await ada.click("link", "Ask");
  await ada.click("button", /^May read/);
  await ada.click("checkbox", "Moving");
  await ada.press("Escape");
  const first = await ask("Look for the harbour");
  expect(first).toContain("a view of the harbour");
  // The diary is outside the project so far, and the project's document has not been ticked for
  // reading yet.
  expect(first).not.toMatch(/was closed|rent is at most/);

  await ada.click("button", "About this conversation");
  await ada.read("Read with every question");
  await ada.click("checkbox", "Document");
  await ada.click("link", "Moving");
  await ada.click("radio", "Sources");
  await ada.click("button", "Change");
  await ada.click("searchbox", "Words to look for");
  await ada.type("was closed");
  await ada.read("1 passage, such as in “monday”");
  await ada.click("button", "Save");
  await ada.click("button", "Let it see more");
  await ada.read("1 passage");
  await ada.click("link", "Ask");
  await ada.click("link", /^Look for the harbour/);
  const second = await ask("Look for more");
  expect(second).toContain("The harbour was closed");
  expect(second).toContain("The rent is at most 900");
  // Both paragraphs of monday.md mention the harbour, but only the first has the chosen words. The
  // project covers that passage, not the whole note.
  expect(second).not.toContain("harbour master");

  await ada.click("link", "Moving");
  await ada.click("radio", "Sources");
  await ada.click("button", "Change");
  await ada.click("checkbox", "Diary");
  await ada.click("button", "Save");
  await ada.click("button", "Let it see more");
  await ada.click("link", "Ask");
  await ada.click("link", /^Look for the harbour/);
  // With the whole diary covered, the second paragraph may be read too.
  expect(await ask("Look for the rest")).toContain("harbour master");
});
