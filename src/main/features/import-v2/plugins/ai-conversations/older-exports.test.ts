import { join } from "node:path";
import { expect, it } from "vitest";
import { writeFiles } from "../../framework/testing/write-files.ts";
import { createTestVault, importInThread } from "../../pipeline/testing/import-worker-run.ts";
import * as chatgpt from "../chatgpt/testing/sample-export.ts";
import * as claude from "../claude/testing/sample-export.ts";

/** What was said in a chat, at these minutes. */
type Chats = Readonly<Record<string, readonly number[]>>;

const START = 1_700_000_000;
const last = (minutes: readonly number[]) => Math.max(...minutes);

const EXPORTS: Readonly<Record<string, (chats: Chats) => Readonly<Record<string, unknown>>>> = {
  chatgpt: (chats) => ({
    "conversations.json": Object.entries(chats).map(([id, minutes]) =>
      chatgpt.rawConversation(
        id,
        minutes.map((minute) => ({
          id: `${id}${minute}`,
          content: `${id}${minute}`,
          create_time: START + minute,
        })),
        { update_time: START + last(minutes) },
      ),
    ),
  }),
  claude: (chats) => ({
    "conversations.json": Object.entries(chats).map(([id, minutes]) =>
      claude.rawConversation(
        id,
        minutes.map((minute) => ({
          uuid: `${id}${minute}`,
          sender: "human",
          content: `${id}${minute}`,
          created_at: claude.isoTime(minute),
          updated_at: claude.isoTime(minute),
        })),
        { updated_at: claude.isoTime(last(minutes)) },
      ),
    ),
  }),
  telegram: (chats) => ({
    "result.json": {
      personal_information: { user_id: 7, first_name: "Ann" },
      chats: {
        list: Object.entries(chats).map(([name, minutes]) => ({
          name: `About ${name}`,
          type: "personal_chat",
          id: name.charCodeAt(0),
          messages: minutes.map((id) => ({
            id,
            type: "message",
            date_unixtime: String(START + id),
            from: "Ann",
            from_id: "user7",
            text: `${name}${id}`,
          })),
        })),
      },
    },
  }),
};

it.each(Object.keys(EXPORTS))(
  "adds what only an older export has, and takes nothing away: %s",
  async (kind) => {
    const vault = await createTestVault();
    const update = async (name: string, chats: Chats, datastoreId?: string) => {
      const path = join(vault.folder, name);
      writeFiles(path, EXPORTS[kind]!(chats));
      const { datastoreGuid, statistics } = await importInThread(vault, kind, path, datastoreId);
      return { datastoreGuid, deleted: statistics.activity.blocksDeleted };
    };
    const { datastoreGuid } = await update("newer", { a: [1, 3, 5], b: [2, 9], c: [4] });
    const older = { a: [1, 2, 3], b: [2], o: [1] };
    expect((await update("older", older, datastoreGuid)).deleted).toBe(0);
    const read = () =>
      Object.fromEntries(
        vault.client.db
          .all<{ chat: string; texts: string }>(`
          SELECT chat.content AS chat, group_concat(text.content, ' ' ORDER BY text.sequence, text._id) AS texts
          FROM block AS chat JOIN block AS text ON text.container = chat._id
          WHERE chat.content LIKE 'About _' GROUP BY chat._id`)
          .map(({ chat, texts }) => [chat.replace("About ", ""), texts]),
      );
    const all = { a: "a1 a2 a3 a5", b: "b2 b9", c: "c4", o: "o1" };
    expect(read()).toEqual(all);
    await update("newer", { a: [1, 3, 5, 6], b: [2, 9], c: [4] }, datastoreGuid);
    expect(read()).toEqual({ ...all, a: "a1 a2 a3 a5 a6" });
  },
);
