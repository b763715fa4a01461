import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { json } from "node:stream/consumers";
import type { InlineKeyboardMarkup, Update } from "grammy/types";
import { recordOf } from "../../../../../shared/values.ts";
import { type FormattedText, readMarkdownV2 } from "./read-markdown-v2.ts";

const MAX_TEXT_LENGTH = 4_096;
const MAX_BUTTONS = 100;
const MAX_BUTTON_DATA_BYTES = 64;

/** What the bot wrote into a chat. */
export interface SentMessage extends FormattedText {
  readonly chatId: string;
  readonly messageId: number;
  readonly parseMode?: string;
  readonly replyTo?: number;
  readonly keyboard?: InlineKeyboardMarkup;
}

export interface ApiCall {
  readonly method: string;
  readonly payload: Record<string, unknown>;
}

interface Answer {
  readonly error_code: number;
  readonly description: string;
  readonly parameters?: { readonly retry_after: number };
}

class Refusal extends Error {
  readonly answer: Answer;

  constructor(code: number, description: string) {
    super(description);
    this.answer = { error_code: code, description };
  }
}

/** Answers a bot on this machine as Telegram documents it, and speaks for the people who write to it. */
export class BotApiServer {
  static readonly TOKEN = "4711:a-token-of-the-tests";
  static readonly BOT = { id: 4711, is_bot: true, first_name: "Kes", username: "kes_bot" };

  readonly calls: ApiCall[] = [];
  /** As they stand now: an edit changes them. */
  readonly messages: SentMessage[] = [];
  /** Telegram looks up the first address of each message, unless it is told not to. */
  readonly openedAddresses: string[] = [];
  /** Telegram chooses a random one after a quiet week. */
  nextUpdateId = 1_000;
  isTokenRevoked = false;

  readonly #server: Server;
  readonly #updates: Update[] = [];
  readonly #refusals = new Map<string, Answer[]>();
  #isOffline = false;
  #nextMessageId = 1;
  #endPoll: ((updates: Update[] | Refusal) => void) | undefined;

  private constructor() {
    this.#server = createServer((request, response) => void this.#answer(request, response));
  }

  static async start(): Promise<BotApiServer> {
    const server = new BotApiServer();
    await new Promise<void>((resolve) => server.#server.listen(0, "127.0.0.1", resolve));
    return server;
  }

  get apiRoot(): string {
    return `http://127.0.0.1:${(this.#server.address() as AddressInfo).port}`;
  }

  async close(): Promise<void> {
    this.#server.closeAllConnections();
    await new Promise((resolve) => this.#server.close(resolve));
  }

  /** Cuts every connection until the network is back. */
  setOffline(isOffline: boolean): void {
    this.#isOffline = isOffline;
    if (isOffline) this.#server.closeAllConnections();
  }

  /** The next call of the method is answered with this error. */
  refuseNext(method: string, answer: Answer): void {
    this.#refusals.set(method, [...(this.#refusals.get(method) ?? []), answer]);
  }

  /** Somebody writes to the bot, in a private chat unless `message` says otherwise. Answers the message's id. */
  write(userId: number, message: string | Record<string, unknown>): number {
    const messageId = this.#nextMessageId++;
    const content = typeof message === "string" ? { text: message } : message;
    const [command] = /^\/\w+/.exec(String(content.text ?? "")) ?? [];
    this.deliver({
      message: {
        message_id: messageId,
        date: Math.floor(Date.now() / 1_000),
        chat: { id: userId, type: "private", first_name: "Someone" },
        from: { id: userId, is_bot: false, first_name: "Someone" },
        ...(command && { entities: [{ type: "bot_command", offset: 0, length: command.length }] }),
        ...content,
      },
    });
    return messageId;
  }

  /** Somebody presses the button with this label below the newest message that has it. */
  press(userId: number, label: string): string {
    const message = this.messages.findLast(({ keyboard }) => findButton(keyboard, label));
    const button = findButton(message?.keyboard, label);
    if (!message || !button) throw new Error(`There is no button "${label}"`);
    const id = `callback-${this.nextUpdateId}`;
    this.deliver({
      callback_query: {
        id,
        from: { id: userId, is_bot: false, first_name: "Someone" },
        chat_instance: "1",
        data: "callback_data" in button ? button.callback_data : "",
        message: {
          message_id: message.messageId,
          date: 1,
          chat: { id: Number(message.chatId), type: "private" },
          text: message.text,
        },
      },
    });
    return id;
  }

  deliver(update: Record<string, unknown>): void {
    this.#updates.push({ update_id: this.nextUpdateId++, ...update } as Update);
    this.#endPoll?.(this.#updates);
  }

  callsOf(method: string): Record<string, unknown>[] {
    return this.calls.filter((call) => call.method === method).map(({ payload }) => payload);
  }

  async #answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    if (this.#isOffline) return void request.socket.destroy();
    const [, token, method = ""] = /^\/bot([^/]+)\/(\w+)$/.exec(request.url ?? "") ?? [];
    let answer: { ok: true; result: unknown } | ({ ok: false } & Answer);
    try {
      const payload = (await json(request).catch(() => ({}))) as Record<string, unknown>;
      this.calls.push({ method, payload });
      if (this.isTokenRevoked || token !== BotApiServer.TOKEN) throw new Refusal(401, "Unauthorized");
      const refusal = this.#refusals.get(method)?.shift();
      answer = refusal
        ? { ok: false, ...refusal }
        : { ok: true, result: await this.#perform(method, payload, response) };
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
      answer = { ok: false, ...error.answer };
    }
    response.writeHead(answer.ok ? 200 : answer.error_code, { "content-type": "application/json" });
    response.end(JSON.stringify(answer));
  }

  #perform(method: string, payload: Record<string, unknown>, response: ServerResponse): unknown {
    switch (method) {
      case "getMe":
        return BotApiServer.BOT;
      case "getUpdates":
        return this.#poll(payload, response);
      case "sendMessage":
        return this.#send(payload);
      case "editMessageText":
        return this.#edit(payload);
      case "deleteWebhook":
      case "setMyCommands":
      case "sendChatAction":
      case "answerCallbackQuery":
      case "sendPhoto":
      case "sendDocument":
      case "sendAudio":
      case "sendVoice":
        return true;
      default:
        throw new Refusal(404, "Not Found");
    }
  }

  async #poll(payload: Record<string, unknown>, response: ServerResponse): Promise<Update[]> {
    const { offset = 0, timeout = 0, limit = 100 } = payload as Record<string, number | undefined>;
    this.#endPoll?.(
      new Refusal(
        409,
        "Conflict: terminated by other getUpdates request; make sure that only one bot instance is running",
      ),
    );
    // What lies below the offset counts as received.
    this.#updates.splice(0, this.#updates.length, ...this.#updates.filter((one) => one.update_id >= offset));
    if (this.#updates.length > 0 || timeout === 0) return this.#updates.slice(0, limit);
    const { promise, resolve } = Promise.withResolvers<Update[] | Refusal>();
    this.#endPoll = resolve;
    const timer = setTimeout(() => resolve([]), timeout * 1_000);
    response.once("close", () => resolve([]));
    const found = await promise;
    clearTimeout(timer);
    if (this.#endPoll === resolve) this.#endPoll = undefined;
    if (found instanceof Refusal) throw found;
    return found.slice(0, limit);
  }

  #send(payload: Record<string, unknown>): unknown {
    const message = { ...this.#read(payload), messageId: this.#nextMessageId++ };
    this.messages.push(message);
    return { message_id: message.messageId, date: 1, chat: { id: Number(message.chatId), type: "private" } };
  }

  #edit(payload: Record<string, unknown>): true {
    const index = this.messages.findIndex(({ messageId }) => messageId === payload.message_id);
    if (index < 0) throw new Refusal(400, "Bad Request: message to edit not found");
    this.messages[index] = { ...this.#read(payload), messageId: Number(payload.message_id) };
    return true;
  }

  #read(payload: Record<string, unknown>): Omit<SentMessage, "messageId"> {
    const { text, parse_mode: parseMode, reply_markup: keyboard, reply_parameters: reply } = payload;
    const formatted = readText(String(text ?? ""), parseMode);
    if (formatted.text.trim() === "") throw new Refusal(400, "Bad Request: message text is empty");
    if (formatted.text.length > MAX_TEXT_LENGTH) throw new Refusal(400, "Bad Request: message is too long");
    checkKeyboard(keyboard as InlineKeyboardMarkup | undefined);
    if (!recordOf(payload.link_preview_options).is_disabled) {
      this.openedAddresses.push(...(/https?:[^\s)]+/.exec(String(text)) ?? []));
    }
    return {
      ...formatted,
      chatId: String(payload.chat_id),
      parseMode: parseMode as string | undefined,
      replyTo: (reply as { message_id: number } | undefined)?.message_id,
      keyboard: keyboard as InlineKeyboardMarkup | undefined,
    };
  }
}

function readText(text: string, parseMode: unknown): FormattedText {
  if (parseMode === undefined) return { text, entities: [] };
  if (parseMode !== "MarkdownV2") throw new Refusal(400, "Bad Request: unsupported parse_mode");
  try {
    return readMarkdownV2(text);
  } catch (error) {
    throw new Refusal(400, `Bad Request: can't parse entities: ${(error as Error).message}`);
  }
}

function checkKeyboard(keyboard: InlineKeyboardMarkup | undefined): void {
  const buttons = keyboard?.inline_keyboard.flat() ?? [];
  if (buttons.length > MAX_BUTTONS) throw new Refusal(400, "Bad Request: reply markup is too long");
  for (const button of buttons) {
    const bytes = Buffer.byteLength("callback_data" in button ? button.callback_data : "");
    if (bytes === 0 || bytes > MAX_BUTTON_DATA_BYTES) {
      throw new Refusal(400, "Bad Request: BUTTON_DATA_INVALID");
    }
  }
}

function findButton(keyboard: InlineKeyboardMarkup | undefined, label: string) {
  return keyboard?.inline_keyboard.flat().find(({ text }) => text === label);
}
