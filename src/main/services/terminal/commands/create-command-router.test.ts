import type { InlineKeyboardMarkup } from "grammy/types";
import { expect, test } from "vitest";
import { type BotState, NEW_SESSION, type SessionState } from "../bot/bot-state.ts";
import type { OutboundAction } from "../bot/outbound-action.ts";
import type { CommandServices } from "../bot/terminal-services.ts";
import type { CommandContext } from "./command-context.ts";
import { createCommandRouter } from "./create-command-router.ts";

const LONG_ID = `accounts/somebody/models/${"very-".repeat(12)}long`;
const MODELS = [
  { id: "acme/small", displayName: "Small", provider: "acme", service: "Acme" },
  { id: LONG_ID, displayName: "Long", provider: "accounts", service: "Accounts" },
  { id: "local-server/qwen3", displayName: "Qwen 3", provider: "local-server" },
];

function startChat(services: Partial<CommandServices> = {}) {
  const sent: OutboundAction[] = [];
  let session: SessionState = NEW_SESSION;
  const conversation: { model?: string; wasUsed: boolean } = { wasUsed: false };
  const botState: BotState = { startedAt: null, totalMessageCount: 7, sessions: new Map() };
  const router = createCommandRouter(async ({ event }) => {
    sent.push({ kind: "sendText", chatId: "1", text: `agent: ${event.command}` });
  });
  const contextOf = (command: string, args: string): CommandContext => ({
    event: {
      kind: "command",
      command,
      args,
      chatId: "1",
      userId: 1,
      messageId: 5,
      timestamp: 0,
      ...(!command && { callbackId: "pressed" }),
    },
    sessionKey: "telegram:1",
    botState,
    dispatch: async (action) => void sent.push(action),
    deps: {
      search: { search: async () => [], getBlock: async () => null },
      models: { getAvailableModels: async () => MODELS },
      threads: {
        clearThread: async () => {},
        findModel: async () => conversation.model,
        findChosenModel: async () => conversation.model,
        keepModel: async (_key, modelId) => {
          conversation.model = modelId;
          return conversation.wasUsed;
        },
      },
      ...services,
    },
    getSession: () => session,
    updateSession: (patch) => {
      session = { ...session, ...patch };
    },
  });
  /** Answers what the bot has done in return. */
  const take = () => sent.splice(0).map((action) => ("text" in action ? action.text : action.kind));
  return {
    conversation,
    session: () => session,
    buttons: () => {
      const { keyboard } = sent.at(-1) as { keyboard: InlineKeyboardMarkup };
      return keyboard.inline_keyboard.flat() as { text: string; callback_data: string }[];
    },
    write: async (command: string, args = "") => {
      sent.length = 0;
      await router.handle(contextOf(command, args));
      return sent.map((action) => ("text" in action ? action.text : action.kind));
    },
    press: async (data: string) => {
      sent.length = 0;
      expect(await router.handleCallback(data, contextOf("", data))).toBe(true);
      return take();
    },
  };
}

test("a model with a long id can be chosen, shown and saved", async () => {
  const saved: string[] = [];
  const chat = startChat({
    models: {
      getAvailableModels: async () => MODELS,
      getConnectionDefaultModel: async () => "acme/small",
      setConnectionDefaultModel: async (id) => void saved.push(id),
    },
  });
  expect(await chat.press("m=default")).toEqual(["Select a model first, then save it as default."]);
  expect(await chat.write("model")).toEqual(["Select a model:"]);
  const buttons = chat.buttons();
  expect(buttons.map(({ text }) => text)).toEqual([
    "✓ Small (acme)",
    "Long (accounts)",
    "Qwen 3 (local-server)",
  ]);
  expect(Buffer.byteLength(buttons[1]?.callback_data ?? "")).toBeLessThanOrEqual(64);

  expect(await chat.press(buttons[1]?.callback_data ?? "")).toEqual([
    "Using Long for this chat",
    "Model: Long (accounts)",
  ]);
  expect(await chat.press("m:gone")).toEqual(["Model not found."]);
  expect(await chat.write("status")).toEqual([
    `Bot Status\n\nUptime: not started\nModel: ${LONG_ID}\nDebug: OFF\nSession messages: 0\nTotal messages: 7`,
  ]);
  await chat.write("model");
  expect(chat.buttons()[0]?.text).toBe("Save as default");
  expect(await chat.press("m=default")).toEqual(["Saved as the connection default."]);
  expect(saved).toEqual([LONG_ID]);
});

test("a search shows what it finds, and each find can be read", async () => {
  const blocks: Record<string, { title: string; content: string }> = {
    "vault-1:7": { title: "Abc", content: "All of it" },
    "vault-1:8": { title: "x".repeat(60), content: "Long" },
  };
  const chat = startChat({
    search: {
      search: async (query) => {
        if (query === "fail") throw new Error("broken");
        return query === "none" ? [] : [{ title: "Abc", snippet: "a find", blockId: "vault-1:7" }];
      },
      getBlock: async (id) => blocks[id] ?? null,
    },
  });
  expect(await chat.write("search", "  ")).toEqual([
    "Usage: /search <query>\n\nExample: /search machine learning",
  ]);
  expect(await chat.write("search", "fail")).toEqual(["Search failed. Try simplifying your query."]);
  expect(await chat.write("search", "none")).toEqual(['No matches found for "none".']);
  expect(await chat.write("search", 'a "b"')).toEqual(['Search results for "a "b"":\n\n1. Abc\n   a find\n']);
  expect(chat.buttons()).toEqual([{ text: "View 1", callback_data: "s:vault-1:7" }]);
  expect(await chat.press("s:vault-1:7")).toEqual([undefined, "Abc\n───\n\nAll of it"]);
  expect(await chat.press("s:vault-1:8")).toEqual([
    undefined,
    `${"x".repeat(60)}\n${"─".repeat(40)}\n\nLong`,
  ]);
  expect(await chat.press("s:vault-1:9")).toEqual([undefined, "Block not found. It may have been deleted."]);
});

test("an approval tells whether it counted", async () => {
  const answers: unknown[] = [];
  const chat = startChat({
    hitlBridge: {
      handleConfirm: async (requestId, accepted) => {
        answers.push([requestId, accepted]);
        return requestId !== "expired";
      },
    },
  });
  expect(await chat.press("c:run:1:a")).toEqual(["Approved"]);
  expect(await chat.press("c:run:1:d")).toEqual(["Denied"]);
  expect(await chat.press("c:expired:a")).toEqual(["This request is no longer open."]);
  expect(await chat.press("c:odd")).toEqual(["Denied"]);
  expect(answers).toEqual([
    ["run:1", true],
    ["run:1", false],
    ["expired", true],
    ["odd", false],
  ]);
  expect(await startChat().press("c:run:1:a")).toEqual(["This request is no longer open."]);
});

test("whoever chooses another service’s model learns that it gets what was said", async () => {
  const { conversation, press } = startChat();
  conversation.wasUsed = true;
  const handsOver =
    "Model: Small (acme)\nWith your next message, Acme gets what was said here. /clear begins anew.";
  const choose = async (model: string | undefined, chosen: string) => {
    conversation.model = model;
    return (await press(`m:${chosen}`))[1];
  };
  // Of an older conversation, nobody knows who has heard it.
  for (const former of ["local-server/qwen3", "external:codex:small", undefined]) {
    expect(await choose(former, "acme/small")).toBe(handsOver);
  }
  expect(await choose("acme/large", "acme/small")).toBe("Model: Small (acme)");
  expect(await choose("acme/small", "local-server/qwen3")).toBe("Model: Qwen 3 (local-server)");
  conversation.wasUsed = false;
  expect(await choose("local-server/qwen3", "acme/small")).toBe("Model: Small (acme)");
});

test("what is no command goes to the agent", async () => {
  const chat = startChat();
  expect(await chat.write("clear")).toEqual([
    "Your next message starts a new conversation. The former one is archived in Kestrune.",
  ]);
  await chat.write("debug");
  expect(chat.session().debugMode).toBe(true);
  expect(await chat.write("translate", "this")).toEqual(["agent: translate"]);
  expect((await chat.write("help")).join()).toContain("/search <query> – Full-text search knowledge base");
});
