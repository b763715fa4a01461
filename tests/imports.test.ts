import type { Page } from "puppeteer-core";
import { expect, it } from "vitest";
import { EventStoreIpcChannel } from "../shared/channels/event-store.ts";
import { V2TestIpcChannel } from "../shared/channels/import.ts";
import { VaultIpcChannel } from "../shared/channels/vault.ts";
import { ask } from "./support/ask.ts";
import { startApplication } from "./support/start.ts";
import { untilStage } from "./support/until-stage.ts";

/** Starts an import that takes several seconds. */
async function startLongImport(page: Page): Promise<string> {
  const pages = Array.from({ length: 30_000 }, (_, id) => ({ id: `page-${id}`, title: `Page ${id}` }));
  const request = {
    datasourceName: "test",
    datastoreName: "Notes",
    datastoreDescription: "",
    importType: "manual",
    source: { type: "data", data: { pages } },
  };
  const answer = await ask(page, V2TestIpcChannel.START_IMPORT, request);
  expect(answer).toMatchObject({ success: true, data: { accepted: true } });
  return (answer as { data: { importId: string } }).data.importId;
}

it.each([
  ["killed", "SIGKILL", "SIGKILL"],
  ["closed", "SIGTERM", 0],
] as const)(
  "An import that was writing when the application was %s is told as interrupted",
  async (_how, signal, exitCode) => {
    const first = startApplication();
    const page = await first.mainPage();
    const isWriting = untilStage(page, "persistence");
    const importId = await startLongImport(page);
    expect(await isWriting).toMatchObject({ importId, message: expect.any(String) });
    first.process.kill(signal);
    expect(await first.ended, first.output).toBe(exitCode);

    const nextPage = await startApplication({ userDataFolder: first.userDataFolder }).mainPage();
    await ask(nextPage, VaultIpcChannel.GET_ACTIVE_VAULT, {});
    const request = { correlationId: importId };
    await expect
      .poll(() => ask(nextPage, EventStoreIpcChannel.EVENTSTORE_GET_OPERATION, request), { timeout: 10_000 })
      .toMatchObject({
        data: { operation: { status: "failed", data: expect.stringContaining('"reason":"interrupted"') } },
      });
  },
);
