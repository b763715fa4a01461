import { expect } from "vitest";
import { importNotes } from "./support/import-notes.ts";
import { itForAda } from "./support/settled-in.ts";

const NOTES = {
  "pancakes.md": "My aunt’s recipe takes four eggs.",
  "bees.md": "The honey of this year is dark.",
  "cat.md": "Buy food for the cat.",
};

itForAda("Who types a word and presses Enter reads about it", async ({ ada }) => {
  await importNotes(ada, "Food notes", NOTES);
  for (const [word, sentence] of [
    ["recipe", NOTES["pancakes.md"]],
    ["honey", NOTES["bees.md"]],
    ["food", NOTES["cat.md"]],
  ] as const) {
    await ada.press("Control+1", "Control+K");
    await ada.type(word);
    await ada.press("Enter");
    await ada.see(sentence);
  }
  await ada.press("Control+K", "Control+A");
  await ada.type("sett");
  await ada.press("Enter");
  await expect.poll(() => ada.page.title()).toMatch(/Settings/);
  await ada.press("Control+K");
  await ada.type("improt");
  await ada.press("Enter");
  await ada.find("heading", /^Import/);
});
