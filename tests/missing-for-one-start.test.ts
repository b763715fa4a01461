/*
 * Starts the application three times on one folder: complete, then without the databases of the
 * vault and the memory, then with both put back. What refers to them is stored elsewhere, such as
 * an attached file and the assistant of a project, and could be taken for leftovers during the
 * second start. That one is therefore left running long enough for its own tidying. The third has
 * to find everything again.
 */
import { globSync, mkdirSync, readFileSync, renameSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { expect, it, onTestFinished } from "vitest";
import type { AgentSettings } from "../shared/agent/agent-settings.ts";
import { AgentIpcChannel } from "../shared/channels/agent.ts";
import { ProjectIpcChannel } from "../shared/channels/projects.ts";
import { writeFiles } from "../src/main/features/import-v2/framework/testing/write-files.ts";
import { tempFolder } from "../src/main/libs/testing/temp-folder.ts";
import { ModelServices } from "../src/main/services/agent/testing/model-services.ts";
import { ask } from "./support/ask.ts";
import { Person } from "./support/person.ts";
import { settleIn } from "./support/settled-in.ts";
import { startApplication } from "./support/start.ts";
import { until } from "./support/until.ts";

/** What begins by itself after a start is done by then. */
const UNTIL_TIDY_MS = 15_000;
/**
 * Set by hand below, so an assistant that was merely made anew wouldn't have it.
 */
const INSTRUCTIONS = "Answer like a gardener.";

it("Databases that are missing for one start find all that belongs to them when they are back", {
  timeout: 180_000,
}, async () => {
  const services = await ModelServices.start(() => ({ text: "Noted." }));
  onTestFinished(() => services.close());
  const folder = tempFolder();
  writeFiles(folder, {
    "letter.txt": "Dear Ada",
    "dialogs.json": JSON.stringify({ "Vault Database Missing": "OK" }),
  });
  // The file answers the system's dialog by its title, as a click in the page can't reach it.
  const environment = { ...services.environment, KESTRUNE_E2E_DIALOGS: join(folder, "dialogs.json") };
  const first = startApplication({ environment });
  const { userDataFolder } = first;
  const ada = new Person(await first.mainPage());
  await settleIn(ada);
  await ada.click("link", "Ask");
  await ada.read("Stays on this computer");
  await ada.drop(join(folder, "letter.txt"));
  await ada.find("button", "Remove letter.txt");
  await ada.click("textbox", "Message");
  await ada.type("Keep this letter");
  await ada.press("Enter");
  await ada.read("Noted.");
  // The last character before `.db` has to be a hexadecimal digit, which keeps databases with
  // other endings out. The id is the name without its ending: `vault-1a.db` gives `vault-1a`.
  const [database] = globSync(join(userDataFolder, "config/vaults/*/vault-*[0-9a-f].db"));
  const vaultId = basename(database!, ".db");
  await ask(ada.page, ProjectIpcChannel.CREATE, { vaultId, name: "Garden" });
  // Only one project is made here, so the first assistant of this kind is its own.
  const findAssistant = async ({ page }: Person) => {
    const { data } = (await ask(page, AgentIpcChannel.LIST_AGENTS, {})) as { data: AgentSettings[] };
    return data.find(({ kind }) => kind === "project");
  };
  const { id: agentId } = (await findAssistant(ada))!;
  await ask(ada.page, AgentIpcChannel.UPDATE_AGENT, { agentId, changes: { instructions: INSTRUCTIONS } });
  // Closes the window as a person would instead of killing the process, and waits for the end
  // before any file is moved.
  const end = async (person: Person, application: typeof first) => {
    await person.page.close({ runBeforeUnload: true });
    await application.ended;
  };
  await end(ada, first);

  const away = tempFolder();
  const moved = [database!, join(userDataFolder, "config/database/memory.db")];
  // Both functions start from the original path, so swapping them brings the files back.
  const move = (from: (path: string) => string, to: (path: string) => string) => {
    for (const path of moved) {
      mkdirSync(dirname(to(path)), { recursive: true });
      renameSync(from(path), to(path));
    }
  };
  const here = (path: string) => path;
  const there = (path: string) => join(away, basename(path));
  move(here, there);
  const second = startApplication({ userDataFolder, environment });
  const later = new Person(await second.mainPage());
  await later.click("link", "Ask");
  // Shows that this start really goes without the earlier conversations.
  await later.read("Your conversations will be here.");
  await setTimeout(UNTIL_TIDY_MS);
  await end(later, second);

  // The second start has made databases of its own at the same paths. They are put aside, as
  // moving the old ones back could overwrite them; if one weren't there, the rename would throw.
  for (const path of moved) renameSync(path, join(away, `new ${basename(path)}`));
  move(there, here);
  const third = startApplication({ userDataFolder, environment });
  const last = new Person(await third.mainPage());
  // Asked repeatedly, as the assistant may not be listed right after the start.
  await until(async () => (await findAssistant(last))?.instructions === INSTRUCTIONS);
  await last.click("link", "Ask");
  await last.click("link", /Keep this letter/);
  await last.read("letter.txt");
  // Looks for the application's own copy in the data folder, not for the file that was dropped.
  const [kept] = globSync(join(userDataFolder, "**/*letter*"));
  expect(readFileSync(kept!, "utf8")).toBe("Dear Ada");
});
