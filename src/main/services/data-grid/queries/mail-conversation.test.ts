import { expect, it } from "vitest";
import { addRow, tempVault } from "../../../database/vault/testing/temp-vault.ts";
import { executeBlocksUiQuery } from "./block-list.ts";

interface Headers {
  readonly message_id?: string;
  readonly thread_id?: string;
  readonly in_reply_to?: string;
  readonly references?: readonly string[];
}

const CONVERSATIONS: Readonly<Record<string, Readonly<Record<string, Headers>>>> = {
  "name the one that began them": {
    question: { message_id: "q@x" },
    answer: { message_id: "a@x", in_reply_to: "<q@x>", references: ["<q@x>"] },
    thanks: { message_id: "t@x", in_reply_to: "<a@x>", references: ["<q@x>", "<a@x>"] },
  },
  "name only the one that they answer": {
    first: { message_id: "1@x" },
    second: { message_id: "2@x", in_reply_to: "<1@x>" },
    third: { message_id: "3@x", in_reply_to: "<2@x>" },
    fourth: { message_id: "4@x", in_reply_to: "<3@x>" },
  },
  "answer one that is lost": {
    yes: { message_id: "yes@x", references: ["<lost@x>"] },
    no: { message_id: "no@x", references: ["<lost@x>"] },
  },
  "have a name from their service": {
    here: { message_id: "here@x", thread_id: "17" },
    there: { message_id: "there@x", thread_id: "17", references: ["<elsewhere@x>"] },
  },
  "have no id": { alone: {} },
  "have no id either": { lonely: {} },
};

it.each(Object.entries(CONVERSATIONS))("finds the mails of a conversation that %s", (_kind, wanted) => {
  const vault = tempVault();
  const datastore = addRow(vault, "datastore", { datasource: addRow(vault, "datasource", { name: "mbox" }) });
  const ids = new Map<string, number>();
  for (const [content, headers] of Object.values(CONVERSATIONS).flatMap((mails) => Object.entries(mails))) {
    const { message_id = "" } = headers;
    const properties = { message_id, thread_id: `thread_${message_id}`, ...headers };
    const metadata = JSON.stringify({ entity: { type: "Email", properties } });
    const source = { datastore, source_uid: `${message_id}-${ids.size}`, content, is_entry: 1, metadata };
    const json = { id_path: "[]", annotations_blocks: "[]", annotations_marks: "[]" };
    ids.set(content, addRow(vault, "block", { ...source, ...json, ctime: 1 + ids.size }));
  }
  for (const name of Object.keys(wanted)) {
    const filters = [{ field: "conversationOf", operator: "eq", value: ids.get(name) }];
    const sorts = [{ field: "createdTime", direction: "asc" }] as const;
    const { rows, total } = executeBlocksUiQuery(vault, filters, sorts, {});
    expect(rows.map(({ content }) => content)).toEqual(Object.keys(wanted));
    expect(total).toBe(rows.length);
  }
});
