/*
 * Leaves the application in the middle of several things and checks that a restart brings each of
 * them back: a filtered list with a scrolled mail, a conversation with an unsent message, and a
 * page of the settings. A local model service gives a long answer, and a written mail archive
 * gives a long text, so that both can be scrolled. Offsets are read from the page before the
 * application ends and compared after a second one has started on the same user data folder.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { expect, it, onTestFinished } from "vitest";
import { tempFolder } from "../src/main/libs/testing/temp-folder.ts";
import { ModelServices } from "../src/main/services/agent/testing/model-services.ts";
import { beginImport } from "./support/begin-import.ts";
import { Person } from "./support/person.ts";
import { settleIn } from "./support/settled-in.ts";
import { startApplication } from "./support/start.ts";

/**
 * Each line brings its own break and is joined with another, so empty lines part them and the text
 * grows tall enough to scroll.
 */
const LINES = Array.from({ length: 400 }, (_, index) => `Line ${index} of the log.\n`);

/**
 * The day makes the Message-ID as well as the date, so no two mails may share one. Days beyond 31
 * run on into the next months: day 62 of March 2020 is 1 May. The empty line at the end parts a
 * mail from the next "From -".
 */
const toMail = (subject: string, day: number, text: string) => `From -
Message-ID: <${day}@example.org>
From: Bo Chen <bo@example.org>
To: ann@example.org
Date: ${new Date(Date.UTC(2020, 2, day)).toUTCString()}
Subject: ${subject}

${text}

`;

/** By then, what was scrolled rests. */
const SCROLLED_MS = 1000;
const PATIENCE = { timeout: 15_000 };
const TRANSCRIPT = "[role=log]";

/** How far the element that holds the role is scrolled. */
const offsetIn = ({ page }: Person, selector: string): Promise<number> =>
  page.$eval(selector, (element) => Math.round(element.scrollTop));

it("Each place is as one left it, also after a restart", { timeout: 180_000 }, async () => {
  const services = await ModelServices.start(() => ({ text: ["In the harbour.", ...LINES].join("\n") }));
  onTestFinished(() => services.close());
  const { environment } = services;
  const first = startApplication({ environment });
  const ada = new Person(await first.mainPage());
  await settleIn(ada);
  const archive = join(tempFolder(), "mails.mbox");
  // Days 1 and 2 belong to the two mails below, so these take 3 to 62, which makes 62 messages in
  // all.
  const others = Array.from({ length: 60 }, (_, day) =>
    toMail(`Tide table ${day}`, day + 3, "High at noon."),
  );
  writeFileSync(
    archive,
    [toMail("Log", 1, LINES.join("\n")), toMail("Lunch", 2, "At one?"), ...others].join(""),
  );
  await beginImport(ada, "mbox");
  await ada.drop(archive);
  await ada.click("button", "Import");
  await ada.read("Added 62 messages");

  await ada.click("link", /^Mail archive/);
  await ada.press("Control+L");
  await ada.click("searchbox", "Filter");
  await ada.type("log");
  // Once Lunch is gone the filter has taken effect, and the click below meets a list that has
  // settled.
  await expect.poll(() => ada.examine("treeitem", /^Lunch/)).toBeUndefined();
  await ada.click("treeitem", /^Log/);
  await ada.see("Line 0 of the log.");
  // The wheel turns whatever lies under the mouse, so the mouse has to be over the document first.
  await (await ada.page.$("section[aria-label=Document]"))!.hover();
  const text = "section[aria-label=Document] [data-scrolls]";
  const scrollOn = async () => {
    await ada.page.mouse.wheel({ deltaY: 2000 });
    return offsetIn(ada, text);
  };
  // While the text still comes, it may stay in its place.
  await expect.poll(scrollOn, PATIENCE).toBeGreaterThan(300);

  await ada.click("link", "Ask");
  await ada.click("textbox", "Message");
  await ada.type("Where is the ferry?");
  await ada.press("Enter");
  await ada.read("In the harbour.");
  await ada.find("button", "Send");
  await ada.click("textbox", "Message");
  // Stays unsent, as the draft that the restart has to bring back.
  await ada.type("And when");
  await (await ada.page.$(TRANSCRIPT))!.hover();
  await ada.page.mouse.wheel({ deltaY: -3000 });
  await ada.find("button", "To the latest");
  await wait(SCROLLED_MS);
  // Read only after the scrolling has come to rest, since the place after the restart is measured
  // against it.
  const offset = await offsetIn(ada, TRANSCRIPT);
  await ada.click("link", "Settings");
  await ada.click("link", "Reading");
  first.process.kill("SIGTERM");
  await first.ended;

  const later = new Person(
    await startApplication({ environment, userDataFolder: first.userDataFolder }).mainPage(),
  );
  await later.click("link", /^Mail archive/);
  await later.find("treeitem", /^Log/);
  expect((await later.examine("searchbox", "Filter"))?.value).toBe("log");
  await expect.poll(() => offsetIn(later, text), PATIENCE).toBeGreaterThan(300);
  await later.click("link", "Ask");
  await later.read("In the harbour.");
  expect((await later.examine("textbox", "Message"))?.value).toBe("And when");
  // The place may differ by a few pixels after a new layout, so less than 50 either way will do.
  const distance = async () => Math.abs((await offsetIn(later, TRANSCRIPT)) - offset);
  await expect.poll(distance, PATIENCE).toBeLessThan(50);
  // One click on Settings has to lead to Reading, the page that was open there when the
  // application ended.
  await later.click("link", "Settings");
  await later.find("heading", "Reading, Settings");
});
