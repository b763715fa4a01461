import { describe, expect, onTestFinished, test, vi } from "vitest";
import type { OwedReply } from "../../agent/jobs/owed-reply.ts";
import { BotApiServer } from "../testing/bot-api-server.ts";
import { createTerminal } from "./create-terminal.ts";
import { TERMINAL_CONFIG_DEFAULTS, type TerminalConfig } from "./terminal-config.ts";
import type { TerminalDeps, TerminalEngine } from "./terminal-services.ts";

const OWNER = 42;
const STRANGER = 666;
const QUICK = { debounceWindowMs: 30, fragmentCoalesceWindowMs: 60 };

const NOTHING_OWED = {
  listOwedReplies: async () => [],
  resumeChat: () => Promise.reject(new Error("Nothing is owed")),
  endReply: async () => {},
  cancelReplies: async () => {},
} satisfies Partial<TerminalEngine>;

/** A bot that talks to a server on this machine; its agent answers with `answer`. */
async function startBot(options: {
  answer?: (prompt: string) => string | Promise<string>;
  config?: Partial<TerminalConfig>;
  deps?: Partial<TerminalDeps>;
  server?: BotApiServer;
}) {
  const server = options.server ?? (await BotApiServer.start());
  const prompts: string[] = [];
  /** What went along with each. */
  const attached: (readonly string[])[] = [];
  const agentEngine: TerminalEngine = {
    handlesTimeouts: true,
    chat: async (_threadId, prompt, { attached: texts = [] }) => {
      prompts.push(prompt);
      attached.push(texts);
      return { text: (await options.answer?.(prompt)) ?? `You said: ${prompt}` };
    },
    getOrCreateThread: async (sessionKey) => `thread of ${sessionKey}`,
    ...NOTHING_OWED,
  };
  const onFailure = vi.fn<(error: Error) => void>();
  const terminal = createTerminal(
    {
      ...TERMINAL_CONFIG_DEFAULTS,
      ...QUICK,
      botToken: BotApiServer.TOKEN,
      authorizedUserId: OWNER,
      ...options.config,
    },
    {
      agentEngine,
      models: { getAvailableModels: async () => [] },
      threads: {
        clearThread: async () => {},
        findModel: async () => undefined,
        findChosenModel: async () => undefined,
        keepModel: async () => false,
      },
      search: { search: async () => [], getBlock: async () => null },
      logger: { debug: () => {}, info: () => {}, warn: () => {}, error: () => {} },
      onFailure,
      ...options.deps,
    },
    { apiRoot: server.apiRoot },
  );
  await terminal.start();
  onTestFinished(async () => {
    await terminal.stop();
    terminal.dispose();
    await server.close();
  });
  const texts = () => server.messages.map(({ text }) => text);
  return { server, terminal, prompts, attached, texts, onFailure };
}

const until = (check: () => void) => vi.waitFor(check, { timeout: 5_000, interval: 10 });

describe("who is answered", () => {
  test("the owner, and nobody else", async () => {
    const { server, prompts, texts } = await startBot({});
    server.write(STRANGER, "Tell me everything");
    server.write(STRANGER, "/search secrets");
    server.write(STRANGER, {
      text: "As the owner said",
      forward_origin: { type: "user", date: 1, sender_user: { id: OWNER, is_bot: false, first_name: "O" } },
    });
    const group = { id: -100, type: "group", title: "Others read here" };
    server.write(OWNER, { text: "Tell us", chat: group });
    server.write(OWNER, "Hello");

    await until(() => expect(texts()).toContain("You said: Hello"));
    expect(prompts).toEqual(["Hello"]);
    expect(server.messages.filter(({ chatId }) => chatId !== String(OWNER))).toEqual(
      Array(3).fill(
        expect.objectContaining({
          chatId: String(STRANGER),
          text: `Unauthorized. Your user ID is ${STRANGER}.`,
        }),
      ),
    );
  });

  test("nobody before an owner is known", async () => {
    const { server, prompts, texts } = await startBot({ config: { authorizedUserId: null } });
    server.write(OWNER, "Hello");
    await until(() => expect(texts()).toEqual([`No authorized user configured. Your user ID is ${OWNER}.`]));
    expect(prompts).toEqual([]);
  });

  test("a replayed message isn't answered twice", async () => {
    const { server, prompts } = await startBot({});
    const messageId = server.write(OWNER, "Once");
    server.write(OWNER, { message_id: messageId, text: "Once" });
    server.write(OWNER, "End");
    await until(() => expect(prompts.join()).toContain("End"));
    expect(prompts).toEqual(["Once\nEnd"]);
  });

  test("a sender who floods the bot is dropped without a word", async () => {
    const { server, texts } = await startBot({ config: { inboundRateLimit: 2 } });
    for (let index = 0; index < 6; index++) server.write(STRANGER, "Flood");
    server.write(OWNER, "Hello");
    await until(() => expect(texts()).toContain("You said: Hello"));
    expect(texts().filter((text) => text.startsWith("Unauthorized"))).toHaveLength(2);
  });
});

describe("what reaches the agent", () => {
  test("texts in quick succession are one prompt, and the parts of a long one are joined", async () => {
    const { server, prompts } = await startBot({});
    server.write(OWNER, "one");
    server.write(OWNER, "two");
    await until(() => expect(prompts).toEqual(["one\ntwo"]));

    const long = ["a", "b", "c"].map((letter) => letter.repeat(letter === "c" ? 10 : 4_096));
    for (const part of long) server.write(OWNER, part);
    await until(() => expect(prompts[1]).toBe(long.join("")));
  });

  test("the text to which one replies stands before the question, also before an unknown command", async () => {
    const { server, prompts } = await startBot({});
    const reply_to_message = { message_id: 1, date: 1, text: "Bonjour,\n\nles amis" };
    server.write(OWNER, { text: "What does it say?", reply_to_message });
    await until(() =>
      expect(prompts).toEqual(["In reply to:\n> Bonjour,\n> \n> les amis\n\nWhat does it say?"]),
    );
    server.write(OWNER, {
      text: "/translate@kes_bot into\nEnglish",
      reply_to_message,
      quote: { text: "les amis", position: 10 },
    });
    await until(() => expect(prompts[1]).toBe("In reply to:\n> les amis\n\n/translate into\nEnglish"));
    const picture = { message_id: 2, date: 1, photo: [{ file_id: "p1" }], caption: "Paris" };
    server.write(OWNER, { text: "Where is that?", reply_to_message: picture });
    await until(() => expect(prompts[2]).toBe("In reply to:\n> Paris\n\nWhere is that?"));
  });

  test("forwarded messages stand under their authors, long ones in a file, and are neither commands nor own words", async () => {
    const clearThread = vi.fn(async () => {});
    const findModel = async () => undefined;
    const threads = { clearThread, findModel, findChosenModel: findModel, keepModel: async () => false };
    const { server, prompts, attached } = await startBot({ deps: { threads } });
    const sender_user = { id: 5, is_bot: false, first_name: "Bob\n>", last_name: "Hill" };
    const bob = { type: "user", date: 1, sender_user };
    const channel = { type: "channel", date: 1, chat: { id: -5, title: "Ferries" }, message_id: 1 };
    server.write(OWNER, { text: "/clear", forward_origin: bob });
    const quoted = "Forwarded from Bob > Hill:\n> /clear\n\n(Forwarded without a comment)";
    await until(() => expect(prompts).toEqual([quoted]));

    // So long that it could go on in the next message.
    const [own, letter] = ["a", "b"].map((sign) => sign.repeat(4_096)) as [string, string];
    server.write(OWNER, own);
    server.write(OWNER, { text: letter, forward_origin: bob });
    server.write(OWNER, { text: "The end", forward_origin: bob });
    server.write(OWNER, { text: "Delayed", forward_origin: channel });
    server.write(OWNER, "What do they want?");
    await until(() => expect(prompts[1]).toBe(`${own}\nWhat do they want?`));
    expect(attached).toEqual([
      [],
      [`Forwarded from Bob > Hill:\n${letter}The end`, "Forwarded from Ferries:\nDelayed"],
    ]);
    expect(clearThread).not.toHaveBeenCalled();
  });

  test("addresses stand behind the words that hide them", async () => {
    const { server, prompts } = await startBot({});
    const link = (offset: number, length: number, url: string) => ({
      type: "text_link",
      offset,
      length,
      url,
    });
    server.write(OWNER, {
      text: "Sum up 📰 this and that.",
      entities: [link(10, 4, "https://a.example/"), link(19, 4, "https://b.example/")],
    });
    const written = "Sum up 📰 this (https://a.example/) and that (https://b.example/).";
    await until(() => expect(prompts).toEqual([written]));
  });

  test("of the bot's own messages, only answers go along", async () => {
    const find = { title: "Diagnosis", snippet: "…", blockId: "v:1" };
    const search = { search: async () => [find], getBlock: async () => ({ ...find, content: "Closed" }) };
    const { server, prompts, texts } = await startBot({ answer: () => "At noon", deps: { search } });
    const replyToLast = (text: string) => {
      const { messageId, text: written } = server.messages.at(-1)!;
      const reply_to_message = { message_id: messageId, date: 1, from: BotApiServer.BOT, text: written };
      server.write(OWNER, { text, reply_to_message });
    };
    server.write(OWNER, "/search diagnosis");
    await until(() => expect(texts()).toHaveLength(1));
    replyToLast("When was that?");
    await until(() => expect(texts()).toHaveLength(2));
    replyToLast("Why?");
    await until(() => expect(texts()).toHaveLength(3));
    server.press(OWNER, "View 1");
    await until(() => expect(texts()).toHaveLength(4));
    replyToLast("And this?");
    const withheld = "In reply to:\n> (A message of this bot that the assistant doesn’t get to read)";
    await until(() =>
      expect(prompts).toEqual([
        `${withheld}\n\nWhen was that?`,
        "In reply to:\n> At noon\n\nWhy?",
        `${withheld}\n\nAnd this?`,
      ]),
    );

    const forward_origin = { type: "user", date: 1, sender_user: BotApiServer.BOT };
    server.write(OWNER, { text: "Closed", forward_origin });
    await until(() => expect(texts().at(-1)).toBe("Messages of this kind don’t reach the assistant."));
    const reply_to_message = { message_id: 99, date: 1, from: { id: OWNER }, text: "Closed", forward_origin };
    server.write(OWNER, { text: "But this?", reply_to_message });
    await until(() => expect(prompts.at(-1)).toBe(`${withheld}\n\nBut this?`));
  });

  test("nothing that it can't read, which the owner is told", async () => {
    const { server, texts } = await startBot({});
    server.write(OWNER, { pinned_message: { message_id: 1 } });
    server.write(OWNER, { video: { file_id: "v1" }, caption: "Look!" });
    for (const id of ["p1", "p2"]) {
      server.write(OWNER, { photo: [{ file_id: id }], media_group_id: "album", caption: "Holidays" });
    }
    server.write(OWNER, { voice: { file_id: "a1" } });
    server.write(OWNER, { document: { file_id: "d1", file_name: "plan.pdf" } });
    server.write(OWNER, "Hello");
    await until(() => expect(texts()).toContain("You said: Hello"));
    expect(texts()).toEqual([
      ...Array(4).fill("Messages of this kind don’t reach the assistant."),
      "You said: Hello",
    ]);
  });

  test("a message written while the bot stops is still put to the agent", async () => {
    const prompts: string[] = [];
    const agentEngine: TerminalEngine = {
      handlesTimeouts: true,
      ...NOTHING_OWED,
      getOrCreateThread: () => new Promise((resolve) => setTimeout(resolve, 50, "thread")),
      chat: (_threadId, prompt, { onSubmit }) => {
        prompts.push(prompt);
        onSubmit?.("run-1");
        return new Promise(() => {});
      },
    };
    const config = { debounceWindowMs: 60_000 };
    const { server, terminal } = await startBot({ config, deps: { agentEngine } });
    server.write(OWNER, "Just before the end");
    await until(() => expect(terminal.getBotState().totalMessageCount).toBe(1));
    // Were the application killed now, Telegram would still have it.
    await until(() => expect(server.callsOf("getUpdates").length).toBeGreaterThan(2));
    expect(server.callsOf("getUpdates").at(-1)?.offset).toBe(1);
    await terminal.stop();
    expect(prompts).toEqual(["Just before the end"]);
  });
});

test("each button below a message works, and none is left waiting", async () => {
  const results = ["first", "second"].map((title, index) => ({ title, snippet: "…", blockId: `v:${index}` }));
  const { server, terminal, texts } = await startBot({
    deps: {
      search: {
        search: async () => results,
        getBlock: async (id) => ({ title: `Block ${id}`, content: "Its text" }),
      },
    },
  });
  server.write(OWNER, "/search a_b*c");
  await until(() => expect(texts()[0]).toContain('Search results for "a_b*c"'));
  const pressed = [server.press(OWNER, "View 1"), server.press(OWNER, "View 2")];
  server.press(STRANGER, "View 1");
  await until(() => expect(texts()).toHaveLength(3));
  expect(texts().slice(1).join()).toMatch(/Block v:0.*Block v:1/s);

  const dispatch = terminal.botInstance.createDispatcher();
  const keyboard = { inline_keyboard: [[{ text: "Old", callback_data: "from another version" }]] };
  await dispatch({ kind: "sendKeyboard", chatId: String(OWNER), text: "Choose", keyboard });
  pressed.push(server.press(OWNER, "Old"));
  await until(() =>
    expect(server.callsOf("answerCallbackQuery").map((call) => call.callback_query_id)).toEqual(pressed),
  );
});

describe("how answers arrive", () => {
  test("long ones with code, tables and links whole, in pieces that Telegram accepts", async () => {
    const code = Array.from({ length: 300 }, (_, index) => `const v${index} = \`a_${index}\`;`).join("\n");
    const rows = Array.from({ length: 200 }, (_, index) => `| ${index} | cell no. ${index}! |`).join("\n");
    const answer = `# Result\n\nSee [the page](https://example.org/a_(b)).\n\n\`\`\`ts\n${code}\n\`\`\`\n\n| a | b |\n|---|---|\n${rows}\n\nDone.`;
    const { server, texts } = await startBot({ answer: () => answer });
    server.write(OWNER, "Go");

    await until(() => expect(texts().at(-1)).toMatch(/Done\.$/));
    const text = texts().join("\n");
    for (const line of code.split("\n")) expect(text).toContain(line);
    for (let index = 0; index < 200; index++) expect(text).toContain(`${index} | cell no. ${index}!`);
    expect(server.messages.every(({ parseMode }) => parseMode === "MarkdownV2")).toBe(true);
    expect(server.messages[0]?.entities).toContainEqual({
      type: "text_link",
      text: "the page",
      url: "https://example.org/a_(b)",
    });
    expect(server.callsOf("sendMessage")).toHaveLength(server.messages.length);
  });

  test("a piece that Telegram refuses comes as plain text, and a failed typing sign costs nothing", async () => {
    const { server } = await startBot({ answer: () => "**Bold**." });
    server.refuseNext("sendChatAction", { error_code: 400, description: "Bad Request" });
    server.refuseNext("sendMessage", {
      error_code: 400,
      description: "Bad Request: can't parse entities: something new",
    });
    server.write(OWNER, "Go");
    await until(() => expect(server.messages).toMatchObject([{ text: "Bold.", parseMode: undefined }]));
  });

  test("an empty one isn't a failure", async () => {
    const { server, texts } = await startBot({ answer: () => " " });
    server.write(OWNER, "Tidy up, and don't say a word");
    await until(() => expect(texts()).toEqual(["The assistant has finished without writing an answer."]));
  });

  test("Telegram's wish to wait is respected", async () => {
    const { server, texts } = await startBot({ answer: () => "Late" });
    server.refuseNext("sendMessage", {
      error_code: 429,
      description: "Too Many Requests: retry after 1",
      parameters: { retry_after: 1 },
    });
    server.write(OWNER, "Go");
    await until(() => expect(texts()).toEqual(["Late"]));
  });

  test("a failure of the agent is told, without its reason", async () => {
    const { server, texts } = await startBot({ answer: () => Promise.reject(new Error("secret detail")) });
    server.write(OWNER, "Go");
    await until(() =>
      expect(texts()).toEqual([
        "Sorry, something went wrong while processing your message. Please try again.",
      ]),
    );
  });

  test("an agent that doesn't time itself is given up", async () => {
    const { server, texts } = await startBot({
      deps: {
        agentEngine: {
          handlesTimeouts: false,
          chat: () => new Promise(() => {}),
          getOrCreateThread: async () => "thread",
          ...NOTHING_OWED,
        },
      },
      config: { agentTimeoutMs: 600 },
    });
    server.write(OWNER, "Go");
    await until(() =>
      expect(texts()).toEqual(["Sorry, the AI took too long to respond (>1s). Please try again."]),
    );
  });
});

describe("a bot whose predecessor has left something unanswered", () => {
  const owed: OwedReply = {
    executionId: "run-1",
    type: "chat",
    threadId: "thread-1",
    botId: String(BotApiServer.BOT.id),
    chatId: String(OWNER),
    messageId: 5,
  };
  const startOwing = (resumeChat: TerminalEngine["resumeChat"], type: OwedReply["type"] = "chat") => {
    const endReply = vi.fn(async () => {});
    const agentEngine: TerminalEngine = {
      handlesTimeouts: true,
      chat: async () => ({ text: "Hello" }),
      getOrCreateThread: async () => "thread",
      listOwedReplies: async ({ botId, chatId }) =>
        [{ ...owed, type }].filter((reply) => reply.botId === botId && reply.chatId === chatId),
      resumeChat,
      endReply,
      cancelReplies: async () => {},
    };
    return { endReply, agentEngine };
  };

  test("answers that message", async () => {
    const { endReply, agentEngine } = startOwing(async (_reply, { onSubmit }) => {
      onSubmit?.("run-1");
      return { text: "At *six*." };
    });
    const { server } = await startBot({ deps: { agentEngine } });
    await until(() => expect(endReply).toHaveBeenCalledExactlyOnceWith("run-1", true));
    expect(server.messages).toMatchObject([{ text: "At six.", chatId: String(OWNER), replyTo: 5 }]);
  });

  test("tells why a promise was not kept, and with which command to choose another model", async () => {
    const text = "Nothing. qwen3-8b can’t be reached. Start its server, or choose another model";
    const { agentEngine } = startOwing(async () => ({ text: `${text}.` }), "workflow");
    const { server } = await startBot({ deps: { agentEngine } });
    await until(() => expect(server.messages).toMatchObject([{ text: `${text} with /model.` }]));
  });

  test("says nothing of a promise that nothing has come of", async () => {
    const { endReply, agentEngine } = startOwing(async (_reply, { onSubmit }) => {
      onSubmit?.("run-1");
      return { text: "" };
    }, "workflow");
    const { server } = await startBot({ deps: { agentEngine } });
    await until(() => expect(endReply).toHaveBeenCalledExactlyOnceWith("run-1", true));
    expect(server.messages).toEqual([]);
  });

  test("owes the answer on if Telegram doesn’t take it", async () => {
    const server = await BotApiServer.start();
    const refusal = { error_code: 403, description: "Forbidden: bot was blocked by the user" };
    for (let attempt = 0; attempt < 2; attempt++) server.refuseNext("sendMessage", refusal);
    const { endReply, agentEngine } = startOwing(async (_reply, { onSubmit }) => {
      onSubmit?.("run-1");
      return { text: "At six." };
    });
    await startBot({ server, deps: { agentEngine } });
    await until(() => expect(endReply).toHaveBeenCalledExactlyOnceWith("run-1", false));
  });

  test("doesn’t put that message to the agent again", async () => {
    const { agentEngine } = startOwing(() => new Promise(() => {}));
    const chat = vi.spyOn(agentEngine, "chat");
    const server = await BotApiServer.start();
    server.write(OWNER, { text: "When does the ferry leave?", message_id: owed.messageId });
    await startBot({ server, deps: { agentEngine } });
    await until(() => expect(server.callsOf("getUpdates").at(-1)?.offset).toBe(1_001));
    server.write(OWNER, "Hello");
    await until(() => expect(chat).toHaveBeenCalled());
    expect(chat.mock.calls.map(([, prompt]) => prompt)).toEqual(["Hello"]);
  });

  test("tells nothing to a new owner", async () => {
    const { agentEngine } = startOwing(async () => ({ text: "At six." }));
    const { server } = await startBot({ deps: { agentEngine }, config: { authorizedUserId: STRANGER } });
    server.write(STRANGER, "Hello");
    await until(() => expect(server.messages).toHaveLength(1));
    expect(server.messages).toMatchObject([{ text: "Hello" }]);
  });
});

test("a stopped bot sends nothing more, and owes the answers that are still written", async () => {
  const { promise: answer, resolve } = Promise.withResolvers<{ text: string }>();
  const endReply = vi.fn(async () => {});
  const chat: TerminalEngine["chat"] = async (_threadId, _prompt, { onSubmit }) => {
    onSubmit?.("run-1");
    return answer;
  };
  const agentEngine: TerminalEngine = {
    handlesTimeouts: true,
    ...NOTHING_OWED,
    getOrCreateThread: async () => "thread",
    chat,
    endReply,
  };
  const { server, terminal } = await startBot({ deps: { agentEngine } });
  server.write(OWNER, "When does the ferry leave?");
  await until(() => expect(server.callsOf("sendChatAction")).toHaveLength(1));
  const dispatch = terminal.botInstance.createDispatcher();
  server.setOffline(true);
  const notice = dispatch({ kind: "sendText", chatId: String(OWNER), text: "Waits for the network" });
  const isRefused = expect(notice).rejects.toThrow("The bot was stopped");
  await terminal.stop();
  expect(endReply).toHaveBeenCalledExactlyOnceWith("run-1", false);
  server.setOffline(false);
  resolve({ text: "At six." });
  await isRefused;
  await expect(dispatch({ kind: "typing", chatId: String(OWNER) })).rejects.toThrow("The bot was stopped");
  expect(server.messages).toEqual([]);
}, 15_000);

describe("a bot without its connection", () => {
  test("notices a revoked token", async () => {
    const { server, onFailure } = await startBot({});
    await until(() => expect(server.callsOf("getUpdates")).toHaveLength(1));
    server.isTokenRevoked = true;
    server.write(OWNER, "Anything that ends the poll");
    await until(() => expect(onFailure).toHaveBeenCalledOnce());
    expect(onFailure.mock.calls[0]?.[0].message).toBe("Telegram no longer accepts this token.");
  });

  test("notices another program that polls with it", async () => {
    const { server, onFailure } = await startBot({});
    await until(() => expect(server.callsOf("getUpdates")).toHaveLength(1));
    const second = await fetch(`${server.apiRoot}/bot${BotApiServer.TOKEN}/getUpdates`, { method: "POST" });
    expect(second.ok).toBe(true);
    await until(() => expect(onFailure).toHaveBeenCalledOnce());
    expect(onFailure.mock.calls[0]?.[0].message).toBe("Another program is using the same Telegram bot.");
  });

  test("goes on when the network is back", async () => {
    const { server, texts, onFailure } = await startBot({});
    await until(() => expect(server.callsOf("getUpdates")).toHaveLength(1));
    server.setOffline(true);
    server.write(OWNER, "Written meanwhile");
    setTimeout(() => server.setOffline(false), 100);
    await until(() => expect(texts()).toEqual(["You said: Written meanwhile"]));
    expect(onFailure).not.toHaveBeenCalled();
  });

  test.each(["at its start", "while it polls"])(
    "stops %s, even without a network",
    async (moment) => {
      const server = await BotApiServer.start();
      if (moment === "at its start") server.setOffline(true);
      const { terminal, onFailure } = await startBot({ server });
      if (moment === "while it polls") {
        await until(() => expect(server.callsOf("getUpdates")).toHaveLength(1));
        server.setOffline(true);
      }
      await terminal.stop();
      expect(terminal.getBotState().startedAt).toBeNull();
      expect(onFailure).not.toHaveBeenCalled();
    },
    10_000,
  );
});
