import { BotApiServer } from "../../src/main/services/terminal/testing/bot-api-server.ts";
import type { Person } from "./person.ts";

/** For whoever has begun to set up the bot. From then on, it answers `userId`. */
export async function linkBot(ada: Person, telegram: BotApiServer, userId: number): Promise<void> {
  await ada.fill("Your token for Telegram", BotApiServer.TOKEN);
  await ada.press("Enter");
  await ada.read("/link ");
  const [command] = await ada.page.$$eval("code", (codes) => codes.map(({ textContent }) => textContent));
  telegram.write(userId, command!);
  await ada.read("@kes_bot answers you from now on");
  await ada.read("Connected to Telegram");
}
