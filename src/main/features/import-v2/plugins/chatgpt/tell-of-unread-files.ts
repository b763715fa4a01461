/*
 * Warns of two known files in an export's folder that can't be imported, once for each that is
 * there and seems to hold something. The folder is listed once, and a file's content is read only
 * if its size leaves open whether it is empty.
 */
import { isRecord } from "../../../../../../shared/values.ts";
import type { PluginContext } from "../../framework/plugin-context.ts";

const UNREAD_FILES: Readonly<Record<string, string>> = {
  "group_chats.json": "Group chats can’t be read yet (“group_chats.json”).",
  "codex.json": "Tasks given to Codex in the cloud can’t be read yet (“codex.json”).",
};

/** None that holds nothing is larger. */
const MOST_BYTES_OF_EMPTY = 1024;

/** Names what an export holds besides conversations. */
export async function tellOfUnreadFiles(
  directory: string,
  { fsApi, pushWarning }: Pick<PluginContext, "fsApi" | "pushWarning">,
): Promise<void> {
  const found = await fsApi.readdir(directory);
  for (const [name, message] of Object.entries(UNREAD_FILES)) {
    if (!found.includes(name)) continue;
    const path = fsApi.join(directory, name);
    const { size } = await fsApi.stat(path);
    // The size is compared first, so a large file is reported without being loaded.
    if (size <= MOST_BYTES_OF_EMPTY && isEmpty(await fsApi.readFile(path))) continue;
    pushWarning({ code: "CHATGPT_FILE_UNREAD", message, leftOut: { files: 1 } });
  }
}

/** Such as `{"chats": []}`. */
function isEmpty(text: string): boolean {
  try {
    // A file without text would make `JSON.parse` throw, so it is treated as an empty list.
    const value: unknown = JSON.parse(text || "[]");
    const lists = isRecord(value) ? Object.values(value) : [value];
    // They may also be listed by their ids.
    return lists.every((list) => typeof list !== "object" || Object.keys(list ?? []).length === 0);
  } catch {
    // Text that can't be parsed counts as content, so the file is still reported.
    return false;
  }
}
