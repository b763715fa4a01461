import { expect, onTestFinished, test, vi } from "vitest";
import { BotApiServer } from "../testing/bot-api-server.ts";
import { PollingBot } from "./polling-bot.ts";

const DAY_MS = 24 * 60 * 60 * 1_000;

test("hears of updates that are numbered anew after a quiet week", async () => {
  const server = await BotApiServer.start();
  let now = Date.now();
  const polling = new PollingBot({
    token: BotApiServer.TOKEN,
    pollingTimeout: 30,
    allowedUpdates: ["message"],
    logger: { debug: () => {}, info: () => {}, warn: () => {}, error: () => {} },
    client: { apiRoot: server.apiRoot },
    clock: () => now,
  });
  const heard: (string | undefined)[] = [];
  polling.bot.on("message", ({ message }) => void heard.push(message.text));
  polling.start();
  onTestFinished(async () => {
    await polling.stop();
    await server.close();
  });
  server.write(1, "Before");
  await vi.waitFor(() => expect(server.callsOf("getUpdates").at(-1)?.offset).toBe(1_001));

  now += 7 * DAY_MS;
  server.setOffline(true);
  server.nextUpdateId = 5;
  server.write(1, "After");
  server.setOffline(false);
  await vi.waitFor(() => expect(heard).toEqual(["Before", "After"]), { timeout: 5_000 });
});
