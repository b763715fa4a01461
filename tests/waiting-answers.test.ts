/*
 * Checks what becomes of conversations that nobody is looking at: while they wait for a person,
 * run on, fail, or lose the application under them. The scripted model picks its reply by the
 * words in the request, so each question has its own course. Promises held by the tests keep a
 * reply back until the window or the process is in the state that matters.
 */
import { expect, it, onTestFinished } from "vitest";
import { ModelServices } from "../src/main/services/agent/testing/model-services.ts";
import { Person } from "./support/person.ts";
import { settleIn } from "./support/settled-in.ts";
import { startApplication } from "./support/start.ts";
import { until } from "./support/until.ts";

/** Longer than a question that has just come ignores clicks. */
const SETTLED_MS = 700;

const FACT = { category: "preference", content: "Ada feeds the heron", confidence: 1 };

it("Other conversations are answered while one waits for a person, and a failed one asks nothing", {
  timeout: 120_000,
}, async () => {
  const elsewhere = Promise.withResolvers<void>();
  const services = await ModelServices.start(async ({ sent }) => {
    // An answer that never ends keeps this conversation busy until somebody stops it.
    if (sent.includes("Sing a song")) return { text: "La la", ending: "never" };
    if (sent.includes("May I come in?")) {
      // Holds the refusal back until the person has left for another page.
      await elsewhere.promise;
      return { refusal: "wrong-key" };
    }
    if (sent.includes("Who are you")) return { text: "Your assistant." };
    // The first request about the heron lacks this word and gets the tool call. Once the tool's
    // result is sent along, the word is there and the closing text follows.
    return sent.includes("recordId")
      ? { text: "I keep that in mind." }
      : { calls: [{ name: "memory_remember", input: FACT }] };
  });
  onTestFinished(() => services.close());
  const ada = new Person(await startApplication({ environment: services.environment }).mainPage());
  await settleIn(ada);
  // Typing waits for the focus, since keys pressed earlier would miss the message field.
  const begin = async (text: string) => {
    await ada.click("link", "Ask");
    await ada.read("Stays on this computer");
    await expect.poll(() => ada.examine("textbox", "Message")).toMatchObject({ focused: true });
    await ada.type(text);
    await ada.press("Enter");
  };
  await begin("I feed the heron");
  // Only looks for the button and leaves it unpressed, so that this conversation goes on waiting
  // while the next two are answered.
  await ada.find("button", "Allow");
  await begin("Who are you?");
  await ada.read("Your assistant.");
  await begin("Sing a song");
  await ada.read("La la");
  await ada.click("link", /I feed the heron/);
  await ada.find("button", "Allow");
  // Opening the conversation has shown the question afresh, so an immediate click would be
  // ignored.
  await new Promise((resolve) => setTimeout(resolve, SETTLED_MS));
  await ada.click("button", "Allow");
  await ada.read("Waits until");
  // The allowed conversation now waits, and the song does not end by itself. Stopping it lets the
  // other go on.
  await ada.click("link", /Sing a song/);
  await ada.click("button", "Stop the answer");
  await ada.click("link", /I feed the heron/);
  await ada.read("I keep that in mind.");
  await begin("May I come in?");
  await ada.read("Working on it");
  await ada.click("link", "Home");
  await ada.read("Bring in your first records");
  // The failure comes only now that Home is shown, so it has to be told outside its own
  // conversation.
  elsewhere.resolve();
  await ada.read("“May I come in?” was not answered.");
  // Looks through the names of all listed nodes, as a failed conversation must not be announced as
  // one with a question.
  const names = (await ada.listNodes()).map(({ name }) => name);
  expect(names).not.toContainEqual(expect.stringMatching(/question/i));
  await ada.click("button", "Open");
  await ada.find("button", "Ask again");
});

// The first column only fills the title. SIGTERM lets the application finish its work, SIGKILL
// gives it no chance to.
it.each([
  ["quit", "SIGTERM"],
  ["killed", "SIGKILL"],
] as const)(
  "What the assistant was about to ask when the application was %s, it asks after the next start",
  { timeout: 120_000 },
  async (_end, signal) => {
    const end = Promise.withResolvers<void>();
    const services = await ModelServices.start(async () => {
      await end.promise;
      return { calls: [{ name: "memory_remember", input: FACT }] };
    });
    onTestFinished(() => services.close());
    const { environment } = services;
    const first = startApplication({ environment });
    const ada = new Person(await first.mainPage());
    await settleIn(ada);
    await ada.click("link", "Ask");
    await ada.read("Stays on this computer");
    await ada.click("textbox", "Message");
    await ada.type("I feed the heron");
    await ada.press("Enter");
    // The request must have arrived before the signal, or there would be no open answer to lose.
    await until(() => services.requests.some(({ sent }) => sent.includes("I feed the heron")));
    // The signal goes out first and the tool call is released after it, so the application is
    // already ending when the call could reach it.
    first.process.kill(signal);
    end.resolve();
    await first.ended;

    // The same data folder is what carries the conversation over to the second start.
    const restarted = startApplication({ environment, userDataFolder: first.userDataFolder });
    const page = await restarted.mainPage();
    // Watching begins before the conversation is opened, so even a message that shows for a moment
    // is noted. A single look at the end would miss it.
    await page.evaluate(noteGaps);
    const later = new Person(page);
    await later.click("link", "Ask");
    await later.click("link", /I feed the heron/);
    await later.find("button", "Allow");
    expect(await page.evaluate(() => document.body.dataset.hadGap)).toBeUndefined();
  },
);

/** Notes whether the window ever says that there is no answer. */
function noteGaps(): void {
  const look = () => {
    if (document.body.textContent.includes("There is no answer")) document.body.dataset.hadGap = "yes";
  };
  // An observer reports later changes only, so what already stands there is looked at once.
  look();
  new MutationObserver(look).observe(document.body, { childList: true, subtree: true, characterData: true });
}
