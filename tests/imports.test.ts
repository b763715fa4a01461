/*
 * Ends the app in the middle of an import, once by force and once in order, then starts it again
 * on the same data and expects the import to be recorded as failed because it was interrupted.
 */
import { expect, it } from "vitest";
import { EventStoreIpcChannel } from "../shared/channels/event-store.ts";
import { VaultIpcChannel } from "../shared/channels/vault.ts";
import { ask } from "./support/ask.ts";
import { startApplication } from "./support/start.ts";
import { startLongImport } from "./support/start-long-import.ts";
import { untilStage } from "./support/until-stage.ts";

it.each([
  ["killed", "SIGKILL", "SIGKILL"],
  ["closed", "SIGTERM", 0],
] as const)(
  "An import that was writing when the application was %s is told as interrupted",
  async (_how, signal, exitCode) => {
    const first = startApplication();
    const page = await first.mainPage();
    // Listens before the import begins, so that the stage can't pass unnoticed.
    const isWriting = untilStage(page, "persistence");
    const importId = await startLongImport(page);
    expect(await isWriting).toMatchObject({ importId, message: expect.any(String) });
    first.process.kill(signal);
    // A forced end yields the name of the signal, an orderly one the exit code 0.
    expect(await first.ended, first.output).toBe(exitCode);

    const nextPage = await startApplication({ userDataFolder: first.userDataFolder }).mainPage();
    await ask(nextPage, VaultIpcChannel.GET_ACTIVE_VAULT, {});
    const request = { correlationId: importId };
    // Asked repeatedly, since the record may be corrected only some time after the start. Its
    // `data` is text, hence the search for a piece of JSON.
    await expect
      .poll(() => ask(nextPage, EventStoreIpcChannel.EVENTSTORE_GET_OPERATION, request), { timeout: 10_000 })
      .toMatchObject({
        data: { operation: { status: "failed", data: expect.stringContaining('"reason":"interrupted"') } },
      });
  },
);
