import { join } from "node:path";
import Database from "better-sqlite3";
import { expect, it, onTestFinished } from "vitest";
import type { ActionAnswer } from "../shared/actions/action-request.ts";
import { ActionRegistryIpcChannel } from "../shared/channels/actions.ts";
import { QueryConnection } from "../src/main/database/connection/query-connection.ts";
import { MessageStore } from "../src/main/services/agent/memory/messages/message-store.ts";
import { ThreadManager } from "../src/main/services/agent/memory/threads/thread-manager.ts";
import { ModelServices } from "../src/main/services/agent/testing/model-services.ts";
import { ask } from "./support/ask.ts";
import { startApplication } from "./support/start.ts";

it("A long conversation is compacted with the model that there is", async () => {
  const services = await ModelServices.start(() => ({ text: "They planned a trip." }));
  onTestFinished(() => services.close());
  const application = startApplication({ environment: services.environment });
  const page = await application.mainPage();
  const compact = (threadId: string) =>
    ask(page, ActionRegistryIpcChannel.INVOKE, {
      ...{ actionId: "agent.context.compact", input: { threadId } },
    }) as Promise<ActionAnswer>;
  expect(await compact("gone")).toMatchObject({
    error: { message: expect.stringContaining("Thread gone not found") },
  });

  const memory = new Database(join(application.userDataFolder, "config/database/memory.db"));
  onTestFinished(() => void memory.close());
  const connection = new QueryConnection(memory);
  const { id } = await new ThreadManager(connection).create({ agentId: "system-default", vaultId: "" });
  await new MessageStore(connection).append(
    id,
    [1, 2, 3, 4].map((number) => ({
      ...{ id: `m${number}`, role: "user", content: `Message ${number}`, stepIndex: 0, tokenCount: 1000 },
      createdAt: `2026-01-02T03:04:0${number}.000Z`,
    })),
  );
  expect(await compact(id)).toMatchObject({
    success: true,
    data: { status: "success", artifact: { summary: "They planned a trip.", coveredEndMessageId: "m2" } },
  });
});
