// An export of a million Telegram messages, read by its importer, beside the bare parts of that work.
import { closeSync, openSync, rmSync, writeSync } from "node:fs";
import { join } from "node:path";
import { TelegramPluginV2 } from "../src/main/features/import-v2/plugins/telegram/telegram-plugin-v2.ts";
import { benchImporter } from "./support/importer-bench.ts";
import { makeTemporaryFolder } from "./support/temporary-folder.ts";
import { seededRandom, ZipfText } from "./support/zipf-text.ts";

/**
 * The first argument of the command line sets another number of messages, for a shorter run.
 */
const MESSAGES = Number(process.argv[2] ?? 1_000_000);
const MAX_RATIO = 7;

const words = new ZipfText(seededRandom(1));
/**
 * Texts are made and serialised once, for 2000 messages, so that inventing words adds nothing to
 * the measured time. `slice(1)` cuts off the opening brace, which lets `writeMessage` put an id in
 * front: message 2001 is `{"id":2001,` followed by the end at index 1.
 */
const MESSAGE_ENDS = Array.from({ length: 2000 }, (_, index) => {
  const text = words.words(12);
  const sender = { from: `Person ${index % 50}`, from_id: `user${index % 50}` };
  const time = { date: "2024-03-29T15:11:08", date_unixtime: "1711725068" };
  const message = { type: "message", ...time, ...sender, text, text_entities: [{ type: "plain", text }] };
  return JSON.stringify(message, null, 1).slice(1);
});
const writeMessage = (index: number) => `{"id":${index},${MESSAGE_ENDS[index % MESSAGE_ENDS.length]}`;

const folder = makeTemporaryFolder();
const file = join(folder, "result.json");
writeExport();
await benchImporter({
  plugin: new TelegramPluginV2(),
  source: { type: "directory", path: folder },
  file,
  conversationCount: MESSAGES,
  conversations: parseMessages(),
  isConversation: ({ source_uid }) => source_uid.startsWith("telegram_msg_"),
  maxRatio: MAX_RATIO,
});
rmSync(folder, { recursive: true });

/**
 * Writes message by message, so the whole export is never held in memory. The comma goes before
 * each message but the first, as JSON allows none after the last.
 */
function writeExport(): void {
  const output = openSync(file, "w");
  writeSync(output, '{"name":"Everybody","type":"private_supergroup","id":1,"messages":[');
  for (let index = 0; index < MESSAGES; index += 1) {
    writeSync(output, (index === 0 ? "" : ",") + writeMessage(index));
  }
  writeSync(output, "]}");
  closeSync(output);
}

/**
 * Parses the very strings that the file contains, one whenever the consumer asks for it.
 */
async function* parseMessages(): AsyncGenerator<unknown> {
  for (let index = 0; index < MESSAGES; index += 1) yield JSON.parse(writeMessage(index));
}
