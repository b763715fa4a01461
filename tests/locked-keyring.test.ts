/*
 * Starts the application four times on one data folder to follow a scheduled Readwise update
 * through a locked keyring. The first run stores a token, imports one book and shortens the
 * schedule; the later runs begin with the keyring locked, unlocked and locked again. The list of
 * books in the service grows between runs, so a new title on the page can only come from an update
 * made since. Each run has to end before the next one opens the same folder.
 */
import type { Page } from "puppeteer-core";
import { expect, it, onTestFinished } from "vitest";
import { SchedulerIpcChannel } from "../shared/channels/scheduler.ts";
import { TEST_TOKEN } from "../src/main/features/import-v2/pipeline/testing/import-worker-run.ts";
import { ReadwiseService } from "../src/main/features/import-v2/plugins/readwise/testing/readwise-service.ts";
import { ask } from "./support/ask.ts";
import { beginImport } from "./support/begin-import.ts";
import { Keyring } from "./support/keyring.ts";
import { Person } from "./support/person.ts";
import { settleIn } from "./support/settled-in.ts";
import { startApplication } from "./support/start.ts";
import { until } from "./support/until.ts";

const DAY = "2024-05-01T08:00:00Z";
const DATES = { highlighted_at: DAY, created_at: DAY, updated_at: DAY };
/**
 * The highlight's id follows from the book's: book 2 gets highlight 20, so the single highlights
 * of the books never share an id.
 */
const bookOf = (id: number, title: string, text: string) => ({
  user_book_id: id,
  title,
  author: "Ann",
  category: "books",
  highlights: [{ id: 10 * id, text, tags: [], ...DATES }],
});
/**
 * Six fields, the first of them for seconds, so the update falls due while the test is looking.
 */
const EVERY_SECOND = "* * * * * *";

/**
 * Gives undefined as long as no import task is in the list, which lets the caller ask again until
 * there is one.
 */
async function findUpdate(page: Page): Promise<string | undefined> {
  const answer = await ask(page, SchedulerIpcChannel.GET_ALL_TASKS);
  const { tasks } = (answer as { data: { tasks: { id: string; taskKind: string }[] } }).data;
  return tasks.find(({ taskKind }) => taskKind === "import")?.id;
}

it.skipIf(!Keyring.isInstalled)(
  "An update waits for a locked keyring, and nothing else does while the system asks for its password",
  { timeout: 180_000 },
  async () => {
    const keyring = await Keyring.start();
    onTestFinished(() => keyring.stop());
    const service = new ReadwiseService();
    await service.start();
    onTestFinished(() => service.stop());
    service.books = [bookOf(1, "The Rye Book", "Bake it for an hour.")];
    // On a shared name the keyring's variable wins, as it is spread last.
    const environment = { ...service.environment, ...keyring.environment };
    const first = startApplication({ environment });
    const before = new Person(await first.mainPage());
    await settleIn(before);
    await beginImport(before, "readwise");
    await before.click("button", "Add token for Readwise");
    await before.fill("Your token for Readwise", TEST_TOKEN);
    await before.press("Enter");
    await before.find("radio", "Highlights");
    await before.click("button", "Import");
    await before.click("link", /^Readwise highlights/);
    await before.find("treeitem", /^The Rye Book/);
    await before.click("link", "Imports");
    await before.click("button", "Keep up to date");
    await before.click("button", "Keep up to date");
    const taskId = await until(() => findUpdate(before.page));
    await ask(before.page, SchedulerIpcChannel.UPDATE_SCHEDULE, { taskId, cronExpression: EVERY_SECOND });
    first.process.kill();
    await first.ended;

    // Locked only now, when the token has been stored with the keyring open.
    keyring.lock();
    service.books = [...service.books, bookOf(2, "On dill", "It likes the sun.")];
    // The folder of the first run brings along its token, its source and its schedule.
    const restart = async () => {
      const application = startApplication({ environment, userDataFolder: first.userDataFolder });
      return { application, ada: new Person(await application.mainPage()) };
    };
    const waiting = await restart();
    await waiting.ada.click("link", "An update needs you");
    await waiting.ada.read("Your keys are locked since Kestrune was opened.");
    // The notice alone must not raise the system's prompt; that takes the click on "Unlock".
    expect(keyring.isAsking()).toBe(false);
    await waiting.ada.click("button", "Unlock");
    await until(() => keyring.isAsking());
    await waiting.ada.click("link", /^Readwise highlights/);
    await waiting.ada.click("treeitem", /^The Rye Book/);
    await waiting.ada.read("Bake it for an hour.");
    // Asked once more after reading, to show that the book opened while the prompt was still
    // unanswered.
    expect(keyring.isAsking()).toBe(true);
    keyring.unlock();
    await waiting.ada.find("treeitem", /^On dill/);
    waiting.application.process.kill();
    await waiting.application.ended;

    service.books = [...service.books, bookOf(3, "Seeds", "Sow them in May.")];
    // The keyring is still open from the run before, so "Seeds" has to arrive without a click on
    // "Unlock".
    const open = await restart();
    await open.ada.click("link", /^Readwise highlights/);
    await open.ada.find("treeitem", /^Seeds/);
    open.application.process.kill();
    await open.application.ended;

    keyring.lock();
    const { application, ada } = await restart();
    await ada.click("link", "An update needs you");
    await ada.click("button", "Unlock");
    await until(() => keyring.isAsking());
    // Ended in the middle of the prompt: the process must neither hang on it nor give anything but
    // 0.
    application.process.kill();
    expect(await application.ended).toBe(0);
  },
);
