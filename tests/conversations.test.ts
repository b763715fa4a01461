/*
 * Checks that conversations can be compacted, exported, imported and restored through the action
 * channel. The tests also open the memory database themselves, beside the running application, so
 * that threads and messages can be made without a chat and counted afterwards. Each test starts an
 * application of its own.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout } from "node:timers/promises";
import Database from "better-sqlite3";
import { expect, it, onTestFinished } from "vitest";
import type { ActionAnswer } from "../shared/actions/action-request.ts";
import { ActionRegistryIpcChannel } from "../shared/channels/actions.ts";
import { QueryConnection } from "../src/main/database/connection/query-connection.ts";
import { tempFolder } from "../src/main/libs/testing/temp-folder.ts";
import { MessageStore } from "../src/main/services/agent/memory/messages/message-store.ts";
import { ThreadManager } from "../src/main/services/agent/memory/threads/thread-manager.ts";
import { ModelServices } from "../src/main/services/agent/testing/model-services.ts";
import { ask } from "./support/ask.ts";
import { Person } from "./support/person.ts";
import { settleIn } from "./support/settled-in.ts";
import { startApplication } from "./support/start.ts";

/** Longer than a question that has just come ignores clicks. */
const SETTLED_MS = 700;

it("A long conversation is compacted with the model that there is", async () => {
  const services = await ModelServices.start(() => ({ text: "They planned a trip." }));
  onTestFinished(() => services.close());
  const application = startApplication({ environment: services.environment });
  const page = await application.mainPage();
  const compact = (threadId: string) =>
    ask(page, ActionRegistryIpcChannel.INVOKE, {
      actionId: "agent.context.compact",
      input: { threadId },
    }) as Promise<ActionAnswer>;
  expect(await compact("gone")).toMatchObject({
    error: { message: expect.stringContaining("Thread gone not found") },
  });

  // Opened only after the application has answered a request. With no file there, better-sqlite3
  // would quietly create an empty one without tables.
  const memory = new Database(join(application.userDataFolder, "config/database/memory.db"));
  onTestFinished(() => void memory.close());
  const connection = new QueryConnection(memory);
  const { id } = await new ThreadManager(connection).create({ agentId: "system-default", vaultId: "" });
  // Four messages of 1000 tokens each, one second apart, so that their order is clear. The summary
  // is expected to end at m2, which leaves the newer m3 and m4 outside it.
  await new MessageStore(connection).append(
    id,
    [1, 2, 3, 4].map((number) => ({
      id: `m${number}`,
      role: "user",
      content: `Message ${number}`,
      stepIndex: 0,
      tokenCount: 1000,
      createdAt: `2026-01-02T03:04:0${number}.000Z`,
    })),
  );
  expect(await compact(id)).toMatchObject({
    success: true,
    data: { status: "success", artifact: { summary: "They planned a trip.", coveredEndMessageId: "m2" } },
  });
});

it("Conversations go into a file, come from there and return to what they were", async () => {
  const folder = tempFolder();
  const dialogs = join(folder, "dialogs.json");
  const exported = join(folder, "exported.json");
  // Both dialogs are answered with the same path, so the import reads just what the export has
  // written.
  const answers = { "Export conversations": [exported], "Import conversations": [exported] };
  writeFileSync(dialogs, JSON.stringify(answers));
  const application = startApplication({ environment: { KESTRUNE_E2E_DIALOGS: dialogs } });
  const ada = new Person(await application.mainPage());
  await settleIn(ada);
  const act = (actionId: string, input = {}) =>
    ask(ada.page, ActionRegistryIpcChannel.INVOKE, { actionId, input }) as Promise<ActionAnswer>;
  expect(await act("memory.snapshot.list")).toMatchObject({ data: { snapshots: [] } });

  const memory = new Database(join(application.userDataFolder, "config/database/memory.db"));
  onTestFinished(() => void memory.close());
  const threads = new ThreadManager(new QueryConnection(memory));
  await threads.create({ agentId: "system-default", vaultId: "", title: "Plans" });
  // Taken while there is a single thread, so that the later restoring has a smaller state to
  // return to.
  const kept = await act("memory.snapshot.create", { name: "Monday" });
  expect(kept).toMatchObject({ data: { name: "Monday", threadCount: 1 } });
  expect(await act("memory.export")).toMatchObject({ data: { threadCount: 1 } });
  expect(await act("memory.import")).toMatchObject({ data: { threadsImported: 1 } });
  // An import adds its threads to those that are there and doesn't replace the one they came from:
  // 1 + 1 = 2.
  expect(await threads.count("")).toBe(2);

  const { id: snapshotId } = (kept as { data: { id: string } }).data;
  // Not awaited yet, because the action is answered only after the question has been allowed.
  // Awaiting it here would keep the clicks below from ever happening.
  const restoring = act("memory.snapshot.restore", { snapshotId });
  await ada.click("link", "1 question");
  await setTimeout(SETTLED_MS);
  await ada.click("button", "Allow");
  expect(await restoring).toMatchObject({ success: true });
  // Back to the one thread of the snapshot, so the imported one is gone. Restoring replaces what
  // is there, unlike importing.
  expect(await threads.count("")).toBe(1);
});
