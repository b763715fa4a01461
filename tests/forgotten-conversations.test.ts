import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it, onTestFinished } from "vitest";
import type { ThreadListPage } from "../shared/agent/agent-threads.ts";
import { AgentIpcChannel } from "../shared/channels/agent.ts";
import { ModelServices } from "../src/main/services/agent/testing/model-services.ts";
import type { Application } from "./support/application.ts";
import { ask } from "./support/ask.ts";
import { Person } from "./support/person.ts";
import { settleIn } from "./support/settled-in.ts";
import { startApplication } from "./support/start.ts";

it("No file knows a word of a deleted conversation once the application has ended", {
  timeout: 120_000,
}, async () => {
  const services = await ModelServices.start(() => ({ text: "Xylqortz and wuvqimpf are fine." }));
  onTestFinished(() => services.close());
  const application = startApplication({ environment: services.environment });
  const ada = new Person(await application.mainPage());
  await settleIn(ada);
  await ada.click("link", "Ask");
  await ada.read("Stays on this computer");
  await ada.click("textbox", "Message");
  await ada.type("What is a qzyvbrak?");
  await ada.press("Enter");
  // Waits for the end of the answer, so that question and answer both exist before the files are
  // searched.
  await ada.read("are fine");
  // Proves that the search can find these words at all; otherwise the empty result at the end
  // would mean nothing.
  expect(findWords(application)).not.toEqual([]);
  const { data } = (await ask(ada.page, AgentIpcChannel.LIST_THREADS, {})) as { data: ThreadListPage };
  const threadIds = data.threads.map(({ id }) => id);
  await ask(ada.page, AgentIpcChannel.DELETE_THREADS, { threadIds });
  application.process.kill("SIGTERM");
  // The files are read only after a clean exit, when the app can no longer write to them.
  expect(await application.ended).toBe(0);
  expect(findWords(application)).toEqual([]);
});

/** Text indexes leave out the beginning of a word that it has in common with the one before it. */
function findWords({ userDataFolder }: Application): string[] {
  const folder = join(userDataFolder, "config/database");
  // Latin-1 turns each byte into one character, so binary files can be searched like text. The
  // words lack their first letter for the reason above: “ylqortz” is found in “Xylqortz” as well
  // as in an index entry that left out the x.
  return readdirSync(folder).flatMap((name) => {
    const text = readFileSync(join(folder, name), "latin1").toLowerCase();
    return ["ylqortz", "uvqimpf", "zyvbrak"]
      .filter((word) => text.includes(word))
      .map((word) => `${name}: ${word}`);
  });
}
