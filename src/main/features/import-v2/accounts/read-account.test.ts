import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import { pack } from "../archives/testing/pack.ts";
import { writeFiles } from "../framework/testing/write-files.ts";
import { readAccount } from "./read-account.ts";

const LONG = "x".repeat(2_000_000);
const OWNER = { user_id: 7, first_name: "Ann" };
const CHATS = { list: [{ id: 1, messages: [{ id: 1, text: LONG }] }] };

it.each<[string, string, unknown, string | null]>([
  ["chatgpt", "user.json", { id: "user-1", email: "ann@example.org" }, "chatgpt_account_user-1"],
  ["chatgpt", "user.json", '{"id": "user-', null],
  ["claude", "users.json", [{ uuid: "u-1", full_name: "Ann" }], "claude_account_u-1"],
  ["claude", "users.json", [{ full_name: "Ann" }], null],
  ["telegram", "result.json", { personal_information: OWNER, chats: CHATS }, "telegram_account_7"],
  ["telegram", "result.json", { id: 1, messages: [{ id: 1, text: LONG }] }, null],
  ["evernote", "user.json", { id: "user-1" }, null],
])("finds the account of an export of %s in its %s", async (kind, name, content, account) => {
  const folder = tempFolder();
  writeFiles(folder, { [`export/${name}`]: content, "export/files/user.json": { id: "somebody" } });
  const text = typeof content === "string" ? content : JSON.stringify(content);
  const packed = join(folder, "export.zip");
  writeFileSync(packed, pack({ name: `export/${name}`, content: text }));
  expect(await readAccount({ path: join(folder, "export"), kind })).toBe(account);
  expect(await readAccount({ path: packed, kind })).toBe(account);
});
