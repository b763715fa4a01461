// Scrolls the table of a vault of a million blocks and a document of 20,000 blocks as a person would, with the wheel and
// by dragging the scrollbar, and counts the frames that come too late. A bare page of prepared rows, scrolled the same
// way in the same window, tells what the machine can do.
// It takes the window as `npm start` has built it last.
//   npm run bench window [BLOCKS]
import { constants, copyFileSync, globSync, mkdirSync, rmSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import Database from "better-sqlite3";
import type { Page } from "puppeteer-core";
import { bootstrapInfrastructure } from "../src/main/startup/bootstrap/bootstrap-infrastructure.ts";
import { provideTestShell } from "../src/main/startup/bootstrap/testing/test-shell.ts";
import { Application } from "../tests/support/application.ts";
import { Display } from "../tests/support/display.ts";
import { prepareVault } from "./support/prepared-vault.ts";
import { makeTemporaryFolder } from "./support/temporary-folder.ts";

const BLOCKS = Number(process.argv[2] ?? 1_000_000);
const ROUNDS = 3;
/**
 * At 6,000 px a second the turn takes about 3.3 s, some 200 frames at 60 a second.
 */
const WHEEL_PX = 20_000;
const WHEEL_PX_PER_SECOND = 6000;
/**
 * With the pause after each step a drag lasts at least 2 s, some 120 frames, so about three moves
 * fall on each.
 */
const DRAG_STEPS = 400;
/** Several moves for each frame, so that none lacks one. */
const DRAG_PAUSE_MS = 5;
const FRAME_MS = 1000 / 60;
const TITLE_WIDTH = 32;

const DOCUMENT_TITLE = "A long conversation";
/**
 * The second statement finds its document by the row that the first one inserts, so their order
 * matters. It copies up to 20,000 contained blocks of the same datastore into that document, with
 * "long-" and the old row id as their new source id.
 */
const LONG_DOCUMENT = `
  INSERT INTO block (source_uid, content, property_text, sequence, ctime, mtime, is_boundary, is_entry, datastore,
      annotations_text, annotations_blocks, annotations_marks, metadata, id_path)
    SELECT 'long', '${DOCUMENT_TITLE}', '', 0, 1, 1, 1, 1, _id, '', '[]', '[]',
      '{"entity":{"type":"Conversation"}}', '[]'
    FROM datastore WHERE name = 'Chats';
  INSERT INTO block (source_uid, content, property_text, sequence, ctime, mtime, is_boundary, is_entry, datastore,
      container, root_id, annotations_text, annotations_blocks, annotations_marks, metadata, id_path)
    SELECT 'long-' || message._id, message.content, '', message._id, message.ctime, message.mtime, 0, 0,
      message.datastore, long._id, long._id, '', '[]', '[]', message.metadata, '["long"]'
    FROM block AS long JOIN block AS message ON message.datastore = long.datastore AND message.container IS NOT NULL
    WHERE long.source_uid = 'long' LIMIT 20000;`;

/** At either end of a scrollbar. */
const BUTTON_PX = 18;

interface Frames {
  /** Shares of all frames. */
  readonly late: number;
  /**
   * These frames are counted among the late ones too.
   */
  readonly veryLate: number;
  readonly longestMs: number;
}

const folder = makeTemporaryFolder();
const userDataFolder = join(folder, "user-data");
const display = Display.isInstalled ? await Display.start() : undefined;
/**
 * Declared out here so that the application can be stopped below even if a later step fails.
 */
let application: Application | undefined;
try {
  // The database is exchanged here, so this has to be finished before the application opens it.
  const documentRoute = await createVault();
  application = new Application({ userDataFolder, display: display?.name });
  const page = await application.mainPage();
  await page.waitForSelector("main");
  console.log(`${" ".repeat(TITLE_WIDTH)}   > 16.7 ms     > 33 ms     longest`);
  for (let round = 0; round < ROUNDS; round += 1) {
    await reportScrolling(page, "bare rows", () => showBareRows(page));
    // The bare page lies over the whole window. If it stayed, it would catch the wheel and the
    // mouse meant for the table.
    await page.evaluate(() => document.querySelector("#bare")?.remove());
    await reportScrolling(page, "table", () =>
      openRoute(page, "#/browse?view=table&rows=all", "[role=grid]"),
    );
    await reportScrolling(page, "document", () =>
      openRoute(page, documentRoute, "[aria-label=Document] .overflow-y-auto"),
    );
  }
} finally {
  // The application goes first: it draws on the display and holds files in the folder open. Either
  // may be undefined if an earlier step failed.
  await application?.stop();
  display?.stop();
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
}

/** Answers the address of the long document. */
async function createVault(): Promise<string> {
  mkdirSync(join(userDataFolder, "config/database"), { recursive: true });
  // Lets the application's own start create its databases and folders, then closes them so that
  // files can be exchanged.
  const { database } = await bootstrapInfrastructure(provideTestShell(userDataFolder));
  await database.connectionManager.closeAllConnections();
  database.quotaEnforcer.destroy();
  const users = new Database(join(userDataFolder, "config/database/actors.db"));
  users.exec("UPDATE users SET onboarded = 1");
  users.close();
  // The vault's folder got its name during the start above, so the file is looked up by a pattern.
  const [path] = globSync(join(userDataFolder, "config/vaults/*/*.db"));
  // A log left by the replaced database must not be applied to the one copied in its place.
  for (const suffix of ["-wal", "-shm"]) rmSync(`${path}${suffix}`, { force: true });
  // Where the file system can, the copy shares its blocks with the prepared vault until one of
  // them is written to. Elsewhere it is a plain copy.
  copyFileSync(prepareVault("window", BLOCKS, LONG_DOCUMENT), path!, constants.COPYFILE_FICLONE);
  const vault = new Database(path!, { readonly: true });
  // SQLite chose the row id at the insert, so the address can only be built from what is read
  // back: datastore 3 and block 42 give "#/browse/3/42".
  const { _id, datastore } = vault
    .prepare<[], { _id: number; datastore: number }>(
      "SELECT _id, datastore FROM block WHERE source_uid = 'long'",
    )
    .get()!;
  vault.close();
  return `#/browse/${datastore}/${_id}`;
}

async function openRoute(page: Page, route: string, scroller: string): Promise<string> {
  // Changing just the fragment moves to the route without loading the page again. The function
  // runs in the page and sees no variables from here, so the route is handed over.
  await page.evaluate((fragment) => {
    window.location.hash = fragment;
  }, route);
  // A missing element counts as height 0, so this waits for the view to appear and then for enough
  // content to scroll.
  await page.waitForFunction(
    (selector) => (document.querySelector(selector)?.scrollHeight ?? 0) > 10_000,
    {},
    scroller,
  );
  return scroller;
}

/** A page that only scrolls, in front of the application's own. */
async function showBareRows(page: Page): Promise<string> {
  await page.evaluate(() => {
    const list = document.createElement("div");
    list.id = "bare";
    list.style.cssText = "position: fixed; inset: 0; z-index: 1000; overflow-y: scroll; background: canvas";
    // All rows are really in the page, 20,000 × 32 px = 640,000 px high, with no script running
    // while they scroll.
    for (let row = 0; row < 20_000; row += 1) {
      const line = document.createElement("div");
      line.style.height = "32px";
      line.textContent = `Row ${row} of a page that does nothing but scroll`;
      list.append(line);
    }
    document.body.append(list);
  });
  return "#bare";
}

async function reportScrolling(page: Page, title: string, show: () => Promise<string>): Promise<void> {
  const scroller = await show();
  // The keys become part of the printed title, as in "table, wheel".
  for (const [way, scroll] of Object.entries({ wheel: turnWheel, scrollbar: dragScrollbar })) {
    // Lists are shown again where they were left.
    await page.evaluate((selector) => document.querySelector(selector)!.scrollTo({ top: 0 }), scroller);
    // What the jump to the top has set off should be over before frames are recorded.
    await sleep(500);
    report(`${title}, ${way}`, await measureFrames(page, () => scroll(page, scroller)));
  }
}

async function turnWheel(page: Page, scroller: string): Promise<void> {
  const { x, y } = await findPlace(page, scroller);
  const session = await page.createCDPSession();
  // A negative distance scrolls down. The answer comes when the gesture has ended, so the
  // recording covers all of it.
  await session.send("Input.synthesizeScrollGesture", {
    x,
    y,
    yDistance: -WHEEL_PX,
    speed: WHEEL_PX_PER_SECOND,
    gestureSourceType: "mouse",
  });
  await session.detach();
}

/** From the top to the bottom. */
async function dragScrollbar(page: Page, scroller: string): Promise<void> {
  const { right, top, height } = await findPlace(page, scroller);
  // Five pixels inside the right edge, which is on the scrollbar.
  const x = right - 5;
  // Past the button and 4 px into the track. The list is at its top, so the thumb is there to be
  // caught.
  const start = top + BUTTON_PX + 4;
  await page.mouse.move(x, start);
  await page.mouse.down();
  for (let step = 1; step <= DRAG_STEPS; step += 1) {
    // For a height of 900 px the pointer travels 900 - 36 = 864 px, and 432 px by step 200. That
    // is the whole track, further than the thumb can go, so the list reaches its end.
    await page.mouse.move(x, start + (step / DRAG_STEPS) * (height - 2 * BUTTON_PX));
    await sleep(DRAG_PAUSE_MS);
  }
  // Without the release, later moves of the mouse would go on dragging.
  await page.mouse.up();
}

function findPlace(page: Page, selector: string) {
  return page.evaluate((scroller) => {
    // These are places within the viewport, which is also what the mouse and the gesture are
    // given.
    const { left, right, top, width, height } = document.querySelector(scroller)!.getBoundingClientRect();
    return { right, top, height, x: left + width / 2, y: top + height / 2 };
  }, selector);
}

/** The frames that reached the screen. What the page's own clock tells leaves out those that need no script. */
async function measureFrames(page: Page, scroll: () => Promise<void>): Promise<Frames> {
  // Recording starts just before the scrolling and stops right after it, so loading the view is
  // not counted.
  await page.tracing.start({ categories: ["viz"] });
  await scroll();
  const trace: { traceEvents: { name: string; ts: number }[] } = JSON.parse(
    Buffer.from((await page.tracing.stop())!).toString(),
  );
  // The trace gives microseconds, turned into milliseconds here. Sorting makes sure that each
  // difference below is between neighbouring frames.
  const times = trace.traceEvents
    .filter(({ name }) => name === "Display::FrameDisplayed")
    .map(({ ts }) => ts / 1000)
    .sort((one, other) => one - other);
  // Leaving out the first time shifts the list by one, so each time meets the one before it: 0, 17
  // and 50 give 17 and 33.
  const durations = times.slice(1).map((time, index) => time - times[index]!);
  // A frame is shown somewhat earlier or later within the screen's own beat.
  const shareBeyond = (frames: number) =>
    durations.filter((duration) => duration > (frames + 0.5) * FRAME_MS).length / durations.length;
  // The half frame of tolerance puts the bounds at 25 ms and about 41.7 ms. Durations of 17, 17,
  // 33 and 50 ms give shares of 0.5 and 0.25, and 50 as the longest.
  return { late: shareBeyond(1), veryLate: shareBeyond(2), longestMs: Math.max(...durations) };
}

function report(title: string, { late, veryLate, longestMs }: Frames): void {
  const columns = [
    `${(100 * late).toFixed(1)} %`,
    `${(100 * veryLate).toFixed(1)} %`,
    `${longestMs.toFixed(0)} ms`,
  ];
  // The widths match the heading printed at the start: 32 characters for the title, then 12 for
  // each column.
  console.log(`${title.padEnd(TITLE_WIDTH)}${columns.map((column) => column.padStart(12)).join("")}`);
}
