import { join } from "node:path";
import type { Page } from "puppeteer-core";
import { expect } from "vitest";
import { writeChatGptExport } from "./support/chatgpt-export.ts";
import { itForAda } from "./support/settled-in.ts";
import { startApplication } from "./support/start.ts";
import { until } from "./support/until.ts";

/** For somebody whose chats are in the vault. */
const itWithChats = itForAda.extend("reader", { scope: "file" }, async ({ application, ada }) => {
  const folder = join(application.userDataFolder, "export");
  writeChatGptExport(folder);
  await ada.press("Control+I");
  await ada.fill("Unpacked export", folder);
  await ada.click("button", "Import");
  await ada.read("Added 205 blocks");
  return ada;
});

itWithChats(
  "Hostile records are only read: no script runs, nothing is loaded or opened",
  async ({ reader }) => {
    const { page } = reader;
    const strayed: string[] = [];
    const note = (address: string) => {
      if (!/^(?:http:\/\/kestrune\.localhost\/|data:|blob:)/.test(address)) strayed.push(address);
    };
    page.on("request", (request) => note(request.url()));
    page.on("framenavigated", (frame) => note(frame.url()));
    page.on("popup", (popup) => note(popup?.url() ?? "a window"));
    page.on("dialog", (dialog) => {
      note(dialog.message());
      void dialog.dismiss();
    });

    await reader.press("Control+2");
    await reader.click("treeitem", /^<b>Odd<\/b> signs/);
    await reader.read('<script>document.title = "taken"</script>');
    await reader.click("button", "Show the diagram large");
    await reader.press("Escape", "Control+K");
    await reader.find("combobox", "Search and commands");
    await reader.type("onerror");
    await reader.find("option", /^<script>/);
    await reader.press("Escape");
    expect(await page.title()).toBe("All sources – Kestrune");
    expect(strayed).toEqual([]);
  },
);

itWithChats("The keyboard alone finds a sentence, opens another text and leads back", async ({ reader }) => {
  const sentence = "The keeper counted ships the way others count sheep.";
  await reader.press("Control+K");
  await reader.find("combobox", "Search and commands");
  await reader.type("sheep counted");
  await reader.press("Enter");
  await reader.see(sentence);
  await reader.press("Control+L");
  await reader.type("bread");
  await expect.poll(() => reader.examine("treeitem", /^Better sleep/)).toBeUndefined();
  await reader.press("ArrowDown", "Enter");
  await reader.see("My sourdough rises and then collapses.");
  await reader.press("Alt+ArrowLeft");
  await reader.see(sentence);
});

itWithChats("A link from outside opens its screen", async ({ application, reader }) => {
  const second = startApplication({
    userDataFolder: application.userDataFolder,
    arguments: ["kestrune://open/search?q=over-proofing"],
  });
  expect(await second.ended, second.output).toBe(0);
  await reader.read("the dough has used up its strength");
});

const SCREENS = [
  ...["/", "/browse", "/browse?view=table", "/search?q=lighthouse", "/imports", "/imports/new"],
  ...["/sources", "/sources/1", "/activity", "/vaults", "/settings/profile", "/settings/appearance"],
  ...["/settings/reading", "/settings/tokens", "/settings/schedules", "/settings/logs", "/settings/data"],
  ...["/settings/about", "/sources/99", "/imports/unknown", "/nowhere"],
];
const CONTROL = /^(?:button|link|textbox|searchbox|combobox|checkbox|switch|radio|treeitem|tree|image)$/;

itWithChats(
  "Every screen fits a small window, has one title, and names all its controls",
  async ({ reader }) => {
    const { page } = reader;
    await page.setViewport({ width: 720, height: 520 });
    const faults: Record<string, unknown> = {};
    for (const screen of SCREENS) {
      await page.evaluate((route) => {
        const isThere = new Promise((resolve) =>
          window.addEventListener("hashchange", resolve, { once: true }),
        );
        window.location.hash = route;
        return isThere;
      }, screen);
      await until(() => page.evaluate(isComplete));
      const nodes = await reader.listNodes();
      const titles = nodes.filter(({ role, level }) => role === "heading" && level === 1);
      const isTitled = titles.length === 1 && (await page.title()) === `${titles[0]!.name} – Kestrune`;
      const nameless = nodes.filter(({ role, name }) => CONTROL.test(role) && !name).map(({ role }) => role);
      const tooWide = await listTooWide(page);
      if (!isTitled || nameless.length + tooWide.length > 0) {
        faults[screen] = { titles: titles.map(({ name }) => name), nameless, tooWide };
      }
    }
    expect(faults).toEqual({});
  },
);

/** Nothing fades in any more, and no placeholder pulses. */
const isComplete = () => document.querySelector("h1") !== null && document.getAnimations().length === 0;

/** What scrolls sideways, but for tables and code, or is cut off by the window's edge. */
function listTooWide(page: Page): Promise<string[]> {
  return page.evaluate(() => {
    const elements = [...document.querySelectorAll("body, body *:not([role=grid], [role=grid] *, pre)")];
    const isTooWide = (element: Element) => {
      const { overflowX } = getComputedStyle(element);
      const scrolls = element === document.body || overflowX === "auto" || overflowX === "scroll";
      const isCutOff =
        element.matches("a, button, input") && element.getBoundingClientRect().right > innerWidth;
      return isCutOff || (scrolls && element.scrollWidth > element.clientWidth);
    };
    return elements.filter(isTooWide).map((element) => element.outerHTML.slice(0, 200));
  });
}
