import Assembler from "stream-json/assembler.js";
import { jsonParser } from "stream-json/parser.js";
import { isRecord, type PlainRecord } from "../../../../../../shared/values.ts";
import type { PluginContext } from "../../framework/plugin-context.ts";
import { UnusableExportError } from "../../shared/unusable-export-error.ts";

const CHUNK_BYTES = 1024 * 1024;

/** Where the lists of messages stand: in the file itself, or in each chat. */
const MESSAGE_LIST = /^(?:messages|((?:chats|left_chats)\.list\.\d+)\.messages)$/;
const LIST_DEPTHS: readonly number[] = [2, 5];

export interface PlacedMessage {
  /** Where the chat stands: "chats.list.3". Empty when it is the only one. */
  readonly chatPlace: string;
  readonly message: PlainRecord;
}

type Context = Pick<PluginContext, "fsApi" | "cancellationToken">;

/** The "result.json" of an export. Its messages are read one by one, since all of them may not fit into memory. */
export class ExportFile {
  /** What else the file tells, in its own form, but with empty lists of messages. Known when these have been read. */
  outline: PlainRecord = {};
  readonly #path: string;
  readonly #context: Context;

  constructor(path: string, context: Context) {
    this.#path = path;
    this.#context = context;
  }

  async *readMessages(): AsyncGenerator<PlacedMessage> {
    const { fsApi, cancellationToken } = this.#context;
    const parse = jsonParser({ packValues: true, streamValues: false });
    const decoder = new TextDecoder();
    const assembler = new Assembler();
    for await (const chunk of fsApi.createReadStream(this.#path, { highWaterMark: CHUNK_BYTES })) {
      cancellationToken.throwIfCancelled();
      for (const token of tokensOf(() => parse(decoder.decode(chunk, { stream: true })))) {
        assembler.consume(token);
        if (token.name !== "endObject" || !LIST_DEPTHS.includes(assembler.depth)) continue;
        const [list, chatPlace = ""] = MESSAGE_LIST.exec(assembler.path.join(".")) ?? [];
        if (list === undefined || !Array.isArray(assembler.current)) continue;
        const message: PlainRecord = assembler.current.pop();
        yield { chatPlace, message };
      }
    }
    if (!assembler.done) throw UnusableExportError.damaged("Telegram", "The file “result.json” breaks off.");
    this.outline = isRecord(assembler.current) ? assembler.current : {};
  }
}

function tokensOf(parse: () => ReturnType<ReturnType<typeof jsonParser>>) {
  try {
    const tokens = parse();
    return typeof tokens === "object" ? tokens.values : [];
  } catch (error) {
    // The parser's own words may quote a message.
    throw UnusableExportError.damaged("Telegram", "The file “result.json” is damaged.", error);
  }
}
