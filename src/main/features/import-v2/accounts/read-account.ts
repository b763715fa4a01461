import { isRecord } from "../../../../../shared/values.ts";
import { listBelow } from "../recognition/export-node.ts";
import { openFileHeads } from "../recognition/file-heads.ts";
import { lookAtPath } from "../recognition/look-at-path.ts";

export interface ExportPlace {
  readonly path: string;
  /** The importer that is to read it. */
  readonly kind: string;
}

interface AccountFile {
  readonly name: string;
  /** Gives the name under which the importer stores the account. Undefined when the file doesn't tell it. */
  readonly nameAccount: (text: string) => Promise<string | undefined>;
}

const ACCOUNT_FILES: Readonly<Record<string, AccountFile>> = {
  chatgpt: {
    name: "user.json",
    async nameAccount(text) {
      const [{ ChatGPTPluginV2 }, { UserRecordSchema }] = await Promise.all([
        import("../plugins/chatgpt/chatgpt-plugin-v2.ts"),
        import("../plugins/chatgpt/export-records.ts"),
      ]);
      const { data: user } = UserRecordSchema.safeParse(JSON.parse(text));
      return user && new ChatGPTPluginV2().buildAccountBlock(user).source_uid;
    },
  },
  claude: {
    name: "users.json",
    async nameAccount(text) {
      const [{ ClaudePluginV2 }, { readAccount: readUser }] = await Promise.all([
        import("../plugins/claude/claude-plugin-v2.ts"),
        import("../plugins/claude/export-records.ts"),
      ]);
      const user = readUser([JSON.parse(text)].flat()[0]);
      return user.id || user.uuid ? new ClaudePluginV2().buildAccountBlock(user).source_uid : undefined;
    },
  },
  telegram: {
    name: "result.json",
    async nameAccount(text) {
      const [{ parsePartialJson }, { readOwner }, { ACCOUNT_UID }] = await Promise.all([
        import("ai"),
        import("../plugins/telegram/export-records.ts"),
        import("../plugins/telegram/uids.ts"),
      ]);
      // All messages follow, of which only the first are here.
      const { value } = await parsePartialJson(text);
      const owner = isRecord(value) ? value.personal_information : undefined;
      const { user_id } = isRecord(owner) ? readOwner(owner) : {};
      return user_id == null ? undefined : `${ACCOUNT_UID}${user_id}`;
    },
  },
};

/**
 * Whose export it is, by the name of the block that stands for the account. Null where it doesn't say so, or not near the
 * beginning of a file. For threads of their own.
 */
export async function readAccount({ path, kind }: ExportPlace): Promise<string | null> {
  const file = ACCOUNT_FILES[kind];
  try {
    return (file && (await findAccount(path, file))) ?? null;
  } catch {
    // The import says what is wrong with the export.
    return null;
  }
}

async function findAccount(path: string, { name, nameAccount }: AccountFile): Promise<string | undefined> {
  const chosen = await lookAtPath(path);
  // The first is the one that lies highest.
  const file = chosen && listBelow(chosen).files.find((each) => each.name === name);
  if (!file) return undefined;
  const { readHead, close } = await openFileHeads(chosen);
  try {
    const head = await readHead(file.path);
    return head && (await nameAccount(head.toString("utf8").replace(/^\uFEFF/, "")));
  } finally {
    close();
  }
}
