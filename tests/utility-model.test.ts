/*
 * Runs the application with tiny generated model files and asks it over its IPC channels to
 * describe and translate imported blocks. One run leads from the import through the refused
 * request, the picked model, a description and a translation job to a generation that is
 * cancelled. The order counts: describing is refused until the flag is set, and later steps reuse
 * the block and the request of earlier ones. What the model says is fixed in its file, so answers
 * are compared with known text.
 */
import { join } from "node:path";
import { expect, it } from "vitest";
import type { ActionAnswer } from "../shared/actions/action-request.ts";
import { ActionRegistryIpcChannel } from "../shared/channels/actions.ts";
import { DataGridIpcChannel } from "../shared/channels/data-grid.ts";
import { EventStoreIpcChannel } from "../shared/channels/event-store.ts";
import { FilesystemIpcChannel } from "../shared/channels/filesystem.ts";
import { V2TestIpcChannel } from "../shared/channels/import.ts";
import { SettingsIpcChannel } from "../shared/channels/settings.ts";
import type { DatabasesResponse, DataGridQueryResponse } from "../shared/data-grid/data-grid-requests.ts";
import type { UiBlock } from "../shared/data-grid/ui-block.ts";
import { tempFolder } from "../src/main/libs/testing/temp-folder.ts";
import { ask } from "./support/ask.ts";
import { startApplication } from "./support/start.ts";
import { writeChatModel } from "./support/tiny-models/write-chat-model.ts";
import { until } from "./support/until.ts";

/** Longer than what the model can read at once. */
const LETTER = Array.from({ length: 20 }, () => "Heute regnet es wieder. ".repeat(42).trim()).join("\n\n");

it("A small model that the user picked describes and translates entries for the window", async () => {
  const folder = tempFolder();
  const modelPath = join(folder, "tiny.gguf");
  const endlessPath = join(folder, "endless.gguf");
  const preview = { title: "A plan", summary: "What to do.", labels: ["plans"], kind: "note" };
  // The model has only this one reply, so the same text serves twice: parsed as the preview, and
  // word for word as the translation.
  const reply = JSON.stringify(preview);
  writeChatModel(modelPath, { family: "qwen3", replies: [{ text: reply }] });
  const application = startApplication({ environment: { LOCAL_LLAMA_THREADS: "1" } });
  const page = await application.mainPage();
  // Unwraps the data of an answer. Steps that check success or ok call ask directly, as they need
  // the whole answer.
  const read = async <Data>(channel: string, request?: object) =>
    ((await ask(page, channel, request)) as { data: Data }).data;
  const { databases } = await read<DatabasesResponse>(DataGridIpcChannel.GET_DATABASES);
  await read(V2TestIpcChannel.START_IMPORT, {
    datasourceName: "test",
    datastoreName: "Notes",
    datastoreDescription: "",
    importType: "manual",
    source: {
      type: "data",
      data: {
        pages: [
          { id: "plan", title: "Plan" },
          { id: "letter", title: LETTER },
        ],
      },
    },
  });
  const query = { database: databases[0]!.id, entity: "blocks", filters: [], sorts: [] };
  const listBlocks = () =>
    read<DataGridQueryResponse<UiBlock>>(DataGridIpcChannel.QUERY, { ...query, pagination: { limit: 5 } });
  // Asks again until a block with exactly this content is listed. Only the first five rows are
  // searched, so a larger import could hide the block that is looked for.
  const findBlock = (text: string) =>
    until(async () => (await listBlocks()).data.find(({ content }) => content === text));
  const block = await findBlock("Plan");
  const letter = await findBlock(LETTER);

  const request = { actionId: "block.previewAiMetadata", input: { blockIds: [block!.sourceUid] } };
  const describe = () => ask(page, ActionRegistryIpcChannel.INVOKE, request) as Promise<ActionAnswer>;
  // With the flag still unset the action answers, but its data carries the refusal.
  expect(await describe()).toMatchObject({ data: { ok: false, error: { code: "feature-disabled" } } });
  const { userId } = await page.evaluate(() => window.kestrune.initialFlags());
  await read(SettingsIpcChannel.SET_FEATURE_FLAG, {
    userId,
    flag: "local-gguf-utility-enabled",
    value: true,
  });
  const choose = (path: string) =>
    ask(page, FilesystemIpcChannel.VALIDATE_AND_SAVE_UTILITY_MODEL, { userId, path });
  expect(await choose(modelPath)).toMatchObject({ ok: true });
  const described = await describe();
  expect(described).toMatchObject({ success: true, data: { ok: true, preview } });
  // The run id of the answer is what the event store files the operation under, so this ties the
  // description to its recorded run.
  const record = { correlationId: described.trace?.runId };
  expect(await read(EventStoreIpcChannel.EVENTSTORE_GET_OPERATION, record)).toMatchObject({
    operation: { type: "agent.execution", status: "completed" },
  });

  // This action takes the _id of the blocks, where the preview took their sourceUid.
  const translated = await ask(page, ActionRegistryIpcChannel.INVOKE, {
    actionId: "augment.translate",
    input: { blockIds: [letter!._id, block!._id] },
  });
  expect(translated).toMatchObject({ success: true, data: { jobId: expect.any(String) } });
  // Between two pieces of the letter, others have their turn.
  expect(await describe()).toMatchObject({ data: { ok: true, preview } });
  // The letter is translated in pieces joined by blank lines, so its result begins with the reply
  // and a blank line. That of the short entry is the reply alone.
  const translation = await until(async () =>
    (await listBlocks()).data.find(({ content }) => content.startsWith(`${reply}\n\n`)),
  );
  // A set makes the number of pieces irrelevant: three equal pieces leave one entry, while a piece
  // left in German would add a second.
  expect(new Set(translation?.content.split("\n\n"))).toEqual(new Set([reply]));
  expect(await findBlock(reply)).toMatchObject({ datastoreName: "Derived texts" });

  // The reply must still be running when the cancellation comes. A model that stopped by itself
  // could be done before the 100 ms are over.
  writeChatModel(endlessPath, { family: "qwen3", replies: [{ text: "And so on." }], endless: true });
  expect(await choose(endlessPath)).toMatchObject({ ok: true });
  const cancelled = await page.evaluate(
    (channels, request) => {
      // The timer is set before the request is returned, as the page then waits for that answer.
      // Both carry the same requestId, which tells what to cancel.
      setTimeout(() => window.kestrune.send(channels.CANCEL, request.requestId), 100);
      return window.kestrune.request(channels.INVOKE, request);
    },
    ActionRegistryIpcChannel,
    { ...request, requestId: "request-1" },
  );
  expect(cancelled).toMatchObject({ data: { error: { code: "generation-cancelled" } } });
});
