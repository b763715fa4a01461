import { expect, onTestFinished, test, vi } from "vitest";
import { BotApiServer } from "../testing/bot-api-server.ts";
import { PollingBot, type PollingBotOptions } from "./polling-bot.ts";

const DAY_MS = 24 * 60 * 60 * 1_000;

/** Hears texts, until the test ends. */
async function startPolling(options: Partial<PollingBotOptions>) {
  const server = await BotApiServer.start();
  const polling = new PollingBot({
    token: BotApiServer.TOKEN,
    pollingTimeout: 30,
    allowedUpdates: ["message"],
    logger: { debug: () => {}, info: () => {}, warn: () => {}, error: () => {} },
    client: { apiRoot: server.apiRoot },
    ...options,
  });
  const heard: (string | undefined)[] = [];
  polling.bot.on("message", ({ message }) => void heard.push(message.text));
  polling.start();
  onTestFinished(async () => {
    await polling.stop();
    await server.close();
  });
  const offsets = () => server.callsOf("getUpdates").map(({ offset }) => offset);
  return { bot: polling.bot, heard, offsets, server };
}

test("hears of updates that are numbered anew after a quiet week", async () => {
  let now = Date.now();
  const { heard, offsets, server } = await startPolling({ clock: () => now });
  server.write(1, "Before");
  await vi.waitFor(() => expect(offsets().at(-1)).toBe(1_001));

  now += 7 * DAY_MS;
  server.setOffline(true);
  server.nextUpdateId = 5;
  server.write(1, "After");
  server.setOffline(false);
  await vi.waitFor(() => expect(heard).toEqual(["Before", "After"]), { timeout: 5_000 });
});

test("has Telegram keep updates until they are safe here", async () => {
  let areSafe = true;
  const { heard, offsets, server } = await startPolling({ areUpdatesSafe: () => areSafe });
  await vi.waitFor(() => expect(offsets()).toHaveLength(1));
  areSafe = false;
  server.write(1, "One");
  await vi.waitFor(() => expect(offsets().length).toBeGreaterThan(2));
  server.write(1, "Two");
  await vi.waitFor(() => expect(heard).toEqual(["One", "Two"]));
  expect(new Set(offsets()).size).toBe(1);
  areSafe = true;
  await vi.waitFor(() => expect(offsets().at(-1)).toBe(1_002));
  expect(heard).toEqual(["One", "Two"]);
});

test("has Telegram open no address", async () => {
  const { bot, server } = await startPolling({});
  const { message_id } = await bot.api.sendMessage(1, "May I open https://evil.example/?q=secret?");
  await bot.api.editMessageText(1, message_id, "https://evil.example/?q=other");
  expect(server.messages).toMatchObject([{ text: "https://evil.example/?q=other" }]);
  expect(server.openedAddresses).toEqual([]);
});
