/*
 * Checks that a find leads to the very spot where the words stand, and not just to the right
 * document. The tests cover short notes, a long table, a long text whose source is renamed
 * meanwhile, and texts written in the application itself. As the long ones reach far beyond the
 * window, being in the viewport counts here, and being on the page isn't enough.
 */
import { join } from "node:path";
import Database from "better-sqlite3";
import { expect, onTestFinished } from "vitest";
import { AgentIpcChannel } from "../shared/channels/agent.ts";
import { ProjectIpcChannel } from "../shared/channels/projects.ts";
import { VaultIpcChannel } from "../shared/channels/vault.ts";
import { ask } from "./support/ask.ts";
import { importNotes } from "./support/import-notes.ts";
import { itForAda } from "./support/settled-in.ts";
import { until } from "./support/until.ts";

/**
 * “food” is also in the name of the source, which holds four notes, yet the search must open the
 * note about the cat. “munchen” has to match without its umlaut, and “trip halls” takes one word
 * from the title and one from the text.
 */
const NOTES = {
  "pancakes.md": "My aunt’s recipe takes four eggs.",
  "bees.md": "The honey of this year is dark.",
  "cat.md": "Buy food for the cat.",
  "trip.md": "The halls of München close at one.",
};

itForAda("Who types a word and presses Enter reads about it", async ({ ada }) => {
  await importNotes(ada, "Food notes", NOTES);
  for (const [word, sentence] of [
    ["recipe", NOTES["pancakes.md"]],
    ["honey", NOTES["bees.md"]],
    ["food", NOTES["cat.md"]],
    ["munchen", NOTES["trip.md"]],
    ["trip halls", NOTES["trip.md"]],
  ] as const) {
    // Leaves the document opened in the round before, so each search starts from the same place.
    await ada.press("Control+1", "Control+K");
    await ada.type(word);
    await ada.press("Enter");
    // The list of finds shows the sentence as well.
    await until(async () => !(await ada.examine("combobox", "Search and commands")));
    await ada.see(sentence);
  }
  await ada.press("Control+K", "Control+A");
  await ada.type("sett");
  await ada.press("Enter");
  await until(async () => /Settings/.test(await ada.page.title()));
  await ada.press("Control+K");
  // The swapped letters match no command exactly, so Enter alone mustn't run one. The arrow key
  // then picks the suggestion on purpose.
  await ada.type("improt");
  await ada.press("Enter");
  // It may be meant, and may not.
  await ada.read("Nothing found.");
  await ada.press("ArrowDown", "Enter");
  await ada.find("heading", /^Import/);
});

itForAda("What stands deep in a long table is in sight as soon as it is found", async ({ ada }) => {
  // The price is three times the number, so 822 euros belongs to Jar 274 and 411 euros to Jar 137.
  // Each of these texts occurs in one row only.
  const rows = Array.from({ length: 300 }, (_, index) => `| Jar ${index} | ${3 * index} euros |`);
  await importNotes(ada, "Prices", {
    "prices.md": ["| What | Price |", "| --- | --- |", ...rows].join("\n"),
  });
  await ada.press("Control+Shift+F");
  await ada.find("combobox", "Search everything");
  // The second find lies above the first, so the view has to scroll back up as well as down.
  for (const [price, jar] of [
    ["822 euros", "Jar 274"],
    ["411 euros", "Jar 137"],
  ] as const) {
    await ada.press("Control+A");
    await ada.type(price);
    // A cell that isn't drawn yet gives undefined, and the wait goes on.
    await until(async () => (await ada.page.$(`td::-p-text(${jar})`))?.isIntersectingViewport());
  }
  // Whoever reads on in it comes back to there.
  await (await ada.page.$("td::-p-text(Jar 137)"))!.hover();
  // The wheel acts where the pointer is, hence the hover before. The 2000 pixels lead some fifty
  // rows up, from Jar 137 to Jar 85.
  await ada.page.mouse.wheel({ deltaY: -2000 });
  await ada.see("Jar 85");
  await ada.press("Control+1");
  // Once the old cells are gone, Jar 85 can only be seen again if going back restores the
  // position.
  await until(async () => !(await ada.page.$("td")));
  await ada.page.goBack();
  await ada.see("Jar 85");
  await ada.click("button", "Find in this document");
  await ada.type("Jar 274");
  await ada.see("Jar 274");
});

itForAda("A long text stays open where it is read while its source changes", async ({ ada }) => {
  const lines = Array.from({ length: 3000 }, (_, index) => `${index}: The engine runs.`);
  // The fence makes one block of 3000 lines, and the walrus replaces the one in the middle, far
  // from either end.
  await importNotes(ada, "Engine", { "log.md": ["```", ...lines.with(1500, "A walrus"), "```"].join("\n") });
  await ada.read("Engine: Added 1 note");
  await ada.press("Control+Shift+F");
  await ada.find("combobox", "Search everything");
  await ada.press("Control+A");
  await ada.type("walrus");
  const isInSight = async () => (await ada.page.$("pre mark"))?.isIntersectingViewport();
  await until(isInSight);
  await ada.click("link", /^Engine/, "right");
  await ada.click("menuitem", "Rename");
  await ada.fill("Name", "Old engine");
  await ada.press("Enter");
  // All that is shown of it is fetched again.
  await ada.find("option", /Old engine/);
  // The mark must be in sight once more after the new name has come in.
  await until(isInSight);
});

itForAda("What was written here is found where it stands", async ({ application, ada }) => {
  await importNotes(ada, "Food notes", NOTES);
  const request = async <Data>(channel: string, payload: object) =>
    ((await ask(ada.page, channel, payload)) as { readonly data: Data }).data;
  const { vault } = await request<{ vault: { id: string } }>(VaultIpcChannel.GET_ACTIVE_VAULT, {});
  const { project } = await request<{ project: { _id: number } }>(ProjectIpcChannel.CREATE, {
    vaultId: vault.id,
    name: "Garden",
  });
  const rows = Array.from({ length: 120 }, (_, index) => ({ content: `Row ${index}`, markdown: "" }));
  // Row 90 of 120 lies well below the first screen. Its plain text and its Markdown differ, as the
  // searched word is in bold.
  await request(ProjectIpcChannel.REPLACE_DOCUMENT_CONTENT, {
    vaultId: vault.id,
    projectId: project._id,
    rows: rows.with(90, {
      content: "Trade quince for the honey.",
      markdown: "Trade **quince** for the honey.",
    }),
  });
  const { id: threadId } = await request<{ id: string }>(AgentIpcChannel.CREATE_THREAD, { title: "Pests" });
  // The messages go straight into the database of the running application, which spares 80 rounds
  // with a model.
  const memory = new Database(join(application.userDataFolder, "config/database/memory.db"));
  onTestFinished(() => void memory.close());
  const insert = memory.prepare(`INSERT INTO agent_messages (id, thread_id, role, content, created_at)
    VALUES (?, ?, ?, ?, ?)`);
  for (let index = 0; index < 160; index += 1) {
    const isAnswer = index % 2 === 1;
    const lines = isAnswer ? Array.from({ length: 30 }, (_, line) => `Line ${line} of ${index}.`) : ["Go on"];
    if (index === 41) lines[20] = "Against **aphids**, ladybirds help.";
    const time = new Date(Date.UTC(2026, 4, 1, 0, index)).toISOString();
    const content = JSON.stringify(lines.join("\n\n"));
    insert.run(`m${index}`, threadId, isAnswer ? "assistant" : "user", content, time);
  }

  const find = async (text: string) => {
    await ada.press("Control+1", "Control+K", "Control+A");
    await ada.type(text);
    await ada.press("Enter");
  };
  // A note holds one of the words.
  await find("honey quince");
  await ada.find("textbox", "Document");
  await ada.see("quince");
  // These highlights are ranges registered with the browser and not elements, so no selector could
  // find them.
  const hasMarks = () => ada.page.evaluate(() => CSS.highlights.has("sought"));
  await until(hasMarks);
  await ada.press("PageDown");
  expect(await hasMarks()).toBe(true);
  await find("làdybirds");
  await ada.find("log", "Conversation");
  await ada.see("ladybirds help");

  await ada.press("Control+Shift+F");
  await ada.find("combobox", "Search everything");
  await ada.type("quincé");
  // The word stands only in the project's document, so the sources have nothing, while the search
  // still offers what was written here. The added accent mustn't matter.
  await ada.read("None of your sources holds this.");
  await ada.click("link", /Trade quince/);
  await ada.see("quince");
  await ada.press("Control+Shift+F");
  await ada.find("combobox", "Search everything");
  await ada.type("làdybirds");
  await ada.click("link", /ladybirds help/);
  await ada.find("log", "Conversation");

  // A window this low has no room for both groups of finds, so “Written here” starts out of sight
  // below those from the sources and has to be scrolled to.
  await ada.page.setViewport({ width: 900, height: 310 });
  await ada.press("Control+Shift+F");
  await ada.find("combobox", "Search everything");
  await ada.type("the");
  await ada.find("region", "Written here");
  await ada.see("Buy food for");
  const writtenHere = (await ada.page.$("[aria-label='Written here']"))!;
  expect(await writtenHere.isIntersectingViewport()).toBe(false);
  await writtenHere.scrollIntoView();
  await ada.see("Trade quince");
});
