/*
 * Ends the application while it translates eight entries and checks that the next start keeps and
 * counts the finished ones. The test sets everything up through IPC channels, against a model
 * service of its own that holds the fourth request open. That service outlives the first process
 * and serves the second as well, so its counter also shows whether the restart asked for anything
 * again. The whole runs once for each of the two signals.
 */
import { once } from "node:events";
import { expect, it, onTestFinished } from "vitest";
import { ENGINE_PREFERENCE_KEY } from "../shared/augmentation/entry-texts.ts";
import { ActionRegistryIpcChannel } from "../shared/channels/actions.ts";
import { AugmentationIpcChannel } from "../shared/channels/augmentation.ts";
import { DataGridIpcChannel } from "../shared/channels/data-grid.ts";
import { V2TestIpcChannel } from "../shared/channels/import.ts";
import { SettingsIpcChannel } from "../shared/channels/settings.ts";
import { SettingsLegacyIpcChannel } from "../shared/channels/settings-legacy.ts";
import type { DatabasesResponse, DataGridQueryResponse } from "../shared/data-grid/data-grid-requests.ts";
import type { UiBlock } from "../shared/data-grid/ui-block.ts";
import { ModelServices } from "../src/main/services/agent/testing/model-services.ts";
import { ask } from "./support/ask.ts";
import { openSecureStorage } from "./support/open-secure-storage.ts";
import { Person } from "./support/person.ts";
import { settleIn } from "./support/settled-in.ts";
import { startApplication } from "./support/start.ts";
import { until } from "./support/until.ts";

/**
 * The eight titles become eight blocks, which gives the "of 8" in the message at the end.
 */
const PAGES = ["eins", "zwei", "drei", "vier", "fünf", "sechs", "sieben", "acht"];
const MODEL = { modelId: "openai:gpt-5.4-mini" };
const TRANSLATE = "augment.translate";

it.each(["SIGKILL", "SIGTERM"] as const)(
  "After %s in the middle of eight translations, those that were there are kept, and the tasks say how many",
  async (signal) => {
    let asked = 0;
    const services = await ModelServices.start(async ({ hungUp }) => {
      asked += 1;
      // The fourth request gets no answer until its connection is dropped, which happens when the
      // application ends. So "Number 1" to "Number 3" are the only texts that can arrive before
      // that.
      if (asked === 4) await once(hungUp, "abort");
      return { text: `Number ${asked}` };
    });
    onTestFinished(() => services.close());
    const { environment } = services;
    const first = startApplication({ environment });
    const page = await first.mainPage();
    await settleIn(new Person(page));
    const { userId } = await page.evaluate(() => window.kestrune.initialFlags());
    await openSecureStorage(page);
    const token = { userInitiated: true, service: "openai", token: "sk-of-ada" };
    await ask(page, SettingsLegacyIpcChannel.SET_TOKEN, token);
    const preferences = { [ENGINE_PREFERENCE_KEY]: { mode: "remote", ...MODEL } };
    await ask(page, SettingsIpcChannel.UPDATE_USER_SETTINGS, { userId, preferences });
    // The consent is spread from the same MODEL as the preference, so that both speak of the same
    // model, and it covers the translating action only.
    await ask(page, AugmentationIpcChannel.GRANT_EGRESS_CONSENT, { ...MODEL, actionIds: [TRANSLATE] });

    // Takes the data out of the answer's envelope. The type parameter is a mere cast, so a wrong
    // one goes unnoticed here.
    const read = async <Data>(channel: string, request?: object) =>
      ((await ask(page, channel, request)) as { data: Data }).data;
    await read(V2TestIpcChannel.START_IMPORT, {
      datasourceName: "test",
      datastoreName: "Notes",
      datastoreDescription: "",
      importType: "manual",
      source: { type: "data", data: { pages: PAGES.map((title) => ({ id: title, title })) } },
    });
    const { databases } = await read<DatabasesResponse>(DataGridIpcChannel.GET_DATABASES);
    const query = { database: databases[0]!.id, entity: "blocks", filters: [], sorts: [] };
    // Asks the grid again until all eight blocks are there. A shorter list counts as false, so the
    // translation can't start with only some of them.
    const blocks = await until(async () => {
      const request = { ...query, pagination: { limit: 50 } };
      const { data } = await read<DataGridQueryResponse<UiBlock>>(DataGridIpcChannel.QUERY, request);
      return data.length === PAGES.length && data;
    });
    const input = { blockIds: (blocks || []).map(({ _id }) => _id) };
    await ask(page, ActionRegistryIpcChannel.INVOKE, { actionId: TRANSLATE, input });
    // The signal may only go out once the fourth request is under way. Any sooner, fewer than
    // three translations could have been answered.
    await until(() => asked === 4);
    first.process.kill(signal);
    await first.ended;

    const { userDataFolder } = first;
    const ada = new Person(await startApplication({ environment, userDataFolder }).mainPage());
    await ada.click("link", "Activity");
    await ada.click("radio", "Tasks");
    // Three were answered, the fourth was hanging, and the other four had not been asked for.
    await ada.read("Kestrune was closed before it was done. 3 of 8 were kept.");
    await ada.click("link", /^Translating entries/);
    for (const number of [1, 2, 3]) await ada.read(`Number ${number}`);
    // Still four after the restart: no fifth request went out while the fourth was waiting, and
    // the second process took up nothing by itself.
    expect(asked).toBe(4);
  },
);
