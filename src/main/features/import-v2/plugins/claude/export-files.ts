import { messageOf } from "../../../../libs/message-of.ts";
import type { PluginContext } from "../../framework/plugin-context.ts";
import { ExportList } from "./export-list.ts";
import {
  type ClaudeAccount,
  type ClaudeConversation,
  type ClaudeMemory,
  readAccount,
  readConversation,
  readMemory,
} from "./export-records.ts";

export interface ExportedConversations {
  /** Undefined when the export holds no list of them, not even an empty one. */
  readonly sizeBytes: number | undefined;
  read(): AsyncIterable<ClaudeConversation>;
}

export async function loadConversations(
  folders: readonly string[],
  context: PluginContext,
): Promise<ExportedConversations> {
  const lists: ExportList<ClaudeConversation>[] = [];
  let sizeBytes: number | undefined;
  for (const path of await findFiles(folders, "conversations.json", context)) {
    const list = new ExportList(context, { path, itemName: "conversation", readItem: readConversation });
    await list.assertIsList();
    lists.push(list);
    sizeBytes = (sizeBytes ?? 0) + (await context.fsApi.stat(path)).size;
  }
  return {
    sizeBytes,
    async *read() {
      for (const list of lists) yield* list.read();
    },
  };
}

export async function findFiles(
  folders: readonly string[],
  name: string,
  { fsApi }: Pick<PluginContext, "fsApi">,
): Promise<readonly string[]> {
  const paths: string[] = [];
  for (const folder of folders) {
    const path = fsApi.join(folder, name);
    if (await fsApi.exists(path)) paths.push(path);
  }
  return paths;
}

export const loadUserData = (
  folders: readonly string[],
  context: PluginContext,
): Promise<ClaudeAccount | null> => loadRecord(folders, "users.json", readAccount, context);

export const loadMemories = (
  folders: readonly string[],
  context: PluginContext,
): Promise<ClaudeMemory | null> => loadRecord(folders, "memories.json", readMemory, context);

/** The first record of a file without which the import can do. */
async function loadRecord<Item>(
  folders: readonly string[],
  name: string,
  readItem: (value: unknown) => Item,
  context: PluginContext,
): Promise<Item | null> {
  const { fsApi, logger } = context;
  const [path] = await findFiles(folders, name, context);
  if (path === undefined) return null;
  try {
    const value: unknown = JSON.parse((await fsApi.readFile(path)).replace(/^\uFEFF/, ""));
    const record: unknown = Array.isArray(value) ? value[0] : value;
    return record ? readItem(record) : null;
  } catch (error) {
    logger.warn(`Failed to parse ${name}`, { error: messageOf(error) });
    return null;
  }
}
