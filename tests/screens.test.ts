/*
 * Uses the window as a reader would, by mouse, keyboard and links from outside, and then visits a
 * list of screens to look for faults in layout and naming. The tests share a fixture that first
 * imports seven conversations, except for the one about focus, which needs no records. The last
 * test takes the application's own lists of screens and settings sections and adds further pages,
 * so additions to those lists are checked without a change here.
 */
import { join } from "node:path";
import type { Page } from "puppeteer-core";
import { expect } from "vitest";
import { SCREENS } from "../src/renderer/main_window/frame/screens.ts";
import { SETTINGS_SECTIONS } from "../src/renderer/main_window/settings/sections.ts";
import { beginChatGptImport } from "./support/begin-import.ts";
import { writeChatGptExport } from "./support/chatgpt-export.ts";
import type { Person } from "./support/person.ts";
import { itForAda } from "./support/settled-in.ts";
import { startApplication } from "./support/start.ts";
import { until } from "./support/until.ts";

/** For somebody whose chats are in the vault. */
const itWithChats = itForAda.extend("reader", async ({ application, ada }) => {
  const folder = join(application.userDataFolder, "export");
  writeChatGptExport(folder);
  await beginChatGptImport(ada);
  await ada.fill("Export", folder);
  await ada.click("button", "Import");
  await ada.read("Added 7 conversations");
  // The reader is ada herself, handed over once the import is done, so a test that asks for reader
  // gets a filled vault.
  return ada;
});

itWithChats(
  "Hostile records are only read: no script runs, nothing is loaded or opened",
  async ({ reader }) => {
    const { page } = reader;
    const strayed: string[] = [];
    const note = (address: string) => {
      // The application's own pages and data or blob addresses pass. The slash after the host
      // keeps out hosts whose names merely begin the same.
      if (!/^(?:http:\/\/kestrune\.localhost\/|data:|blob:)/.test(address)) strayed.push(address);
    };
    page.on("request", (request) => note(request.url()));
    page.on("framenavigated", (frame) => note(frame.url()));
    page.on("popup", (popup) => note(popup?.url() ?? "a window"));
    // An alert from a record's script would end up in the list too. It is dismissed, since an open
    // dialog blocks the page.
    page.on("dialog", (dialog) => {
      note(dialog.message());
      void dialog.dismiss();
    });

    await reader.press("Control+3");
    await reader.click("treeitem", /^<b>Odd<\/b> signs/);
    await reader.read('<script>document.title = "taken"</script>');
    await reader.click("button", "Show the diagram large");
    await reader.press("Escape", "Control+K");
    await reader.find("combobox", "Search and commands");
    await reader.type("onerror");
    await reader.find("option", /onerror="alert/);
    await reader.press("Escape");
    // The script in the record would have set the title to "taken" if it had run.
    expect(await page.title()).toBe("Browse – Kestrune");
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
  // The arrow key must not come before the list has shrunk to the matches, or it could pick an
  // entry of the old list.
  await expect.poll(() => reader.examine("treeitem", /^Better sleep/)).toBeUndefined();
  await reader.press("ArrowDown", "Enter");
  await reader.see("My sourdough rises and then collapses.");
  await reader.press("Alt+ArrowLeft");
  await reader.see(sentence);
});

itForAda(
  "Whoever closes what the palette has opened is back where the palette was called",
  async ({ ada }) => {
    await (await ada.find("link", "Activity")).focus();
    await ada.press("Control+K");
    await ada.find("combobox", "Search and commands");
    await ada.type("Keyboard shortcuts");
    await ada.press("Enter");
    await ada.find("dialog", "Keyboard shortcuts");
    await ada.press("Escape");
    await expect.poll(() => ada.page.$eval(":focus", ({ textContent }) => textContent)).toBe("Activity");
  },
);

itWithChats("A link from outside opens its screen", async ({ application, reader }) => {
  const second = startApplication({
    userDataFolder: application.userDataFolder,
    arguments: ["kestrune://open/search?q=over-proofing"],
  });
  // The second process leaves its link to the one already running and ends with 0; the result then
  // shows in the first window.
  expect(await second.ended, second.output).toBe(0);
  await reader.read("the dough has used up its strength");
});

/** What lies behind the screens' first pages. */
const FURTHER_PAGES = [
  "/browse/1/1",
  "/browse?view=table",
  "/search?q=lighthouse",
  "/imports/new",
  "/sources/1",
  ...SETTINGS_SECTIONS.map(({ id }) => `/settings/${id}`),
  "/sources/99",
  "/imports/unknown",
  "/nowhere",
];

itWithChats("Every screen fits a small window, has one title and names its controls", async ({ reader }) => {
  await reader.page.setViewport({ width: 400, height: 520 });
  const faults: string[] = [];
  for (const screen of [...SCREENS.map(({ part }) => `/${part}`), ...FURTHER_PAGES]) {
    await goTo(reader.page, screen);
    // Faults are gathered over all screens, so one run names them together, as in "/browse has a
    // nameless button".
    faults.push(...(await listFaults(reader)).map((fault) => `${screen} ${fault}`));
  }
  expect(faults).toEqual([]);
});

function goTo(page: Page, screen: string): Promise<unknown> {
  return page.evaluate((route) => {
    // The listener is in place before the hash changes. The screen must differ from the one shown,
    // as otherwise no event would come and the promise would stay open.
    const arrival = new Promise((resolve) => window.addEventListener("hashchange", resolve, { once: true }));
    window.location.hash = route;
    return arrival;
  }, screen);
}

/**
 * Roles in the accessibility tree that need a name; images count too. The pattern has to match the
 * whole role.
 */
const CONTROL = /^(?:button|link|textbox|searchbox|combobox|checkbox|switch|radio|treeitem|tree|image)$/;

async function listFaults(reader: Person): Promise<string[]> {
  const { page } = reader;
  // Nothing fades in any more, and no placeholder pulses.
  const isComplete = () => document.querySelector("h1") && document.getAnimations().length === 0;
  // If the wait fails, that becomes a fault of its own, and the other checks are skipped for this
  // screen.
  const isShown = await until(() => page.evaluate(isComplete)).catch(() => false);
  if (!isShown) return ["is not shown"];
  const nodes = await reader.listNodes();
  const titles = nodes.filter(({ role, level }) => role === "heading" && level === 1).map(({ name }) => name);
  // There must be one first-level heading, and the window's title must repeat it: "Browse" goes
  // with "Browse – Kestrune".
  const isTitled = titles.length === 1 && (await page.title()) === `${titles[0]} – Kestrune`;
  const nameless = nodes.filter(({ role, name }) => CONTROL.test(role) && !name);
  return [
    ...(isTitled ? [] : [`has the titles ${titles.join(", ")}`]),
    ...nameless.map(({ role }) => `has a nameless ${role}`),
    ...(await page.evaluate(listTooWide)).map((html) => `is too narrow for ${html}`),
  ];
}

/** What scrolls sideways, but for tables and code, or is cut off by the window's edge. */
function listTooWide(): string[] {
  // listTooWide is sent to the page as source text, so it can use nothing from this module, just
  // its own helpers and what the browser offers.
  const isTooWide = (element: Element) => {
    const { overflowX } = getComputedStyle(element);
    const isScrolled = element === document.body || overflowX === "auto" || overflowX === "scroll";
    // In a window 400 pixels wide, a button whose right edge lies at 412 is cut off.
    const isCutOff =
      element.matches("a, button, input") && element.getBoundingClientRect().right > innerWidth;
    return isCutOff || (isScrolled && element.scrollWidth > element.clientWidth);
  };
  const elements = [...document.querySelectorAll("body, body *:not([role=grid], [role=grid] *, pre)")];
  return elements.filter(isTooWide).map((element) => element.outerHTML.slice(0, 200));
}
