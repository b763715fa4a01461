// Has a model write 200 words a second into a conversation of a thousand messages, and counts the frames that come too
// late: at most 1 in 20 more than while nobody writes. A piece of text is to be on the screen within 50 ms.
// It takes the window as `npm start` has built it last.
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { text as readText } from "node:stream/consumers";
import { setTimeout as sleep } from "node:timers/promises";
import Database from "better-sqlite3";
import type { Page } from "puppeteer-core";
import { AgentIpcChannel } from "../shared/channels/agent.ts";
import { StreamRendererChannel } from "../shared/channels/stream.ts";
import { QueryConnection } from "../src/main/database/connection/query-connection.ts";
import { MessageStore } from "../src/main/services/agent/memory/messages/message-store.ts";
import { ThreadManager } from "../src/main/services/agent/memory/threads/thread-manager.ts";
import { Application } from "../tests/support/application.ts";
import { ask } from "../tests/support/ask.ts";
import { Display } from "../tests/support/display.ts";

const MESSAGES = 1000;
const WORDS_PER_SECOND = 200;
const ROUNDS = 3;
const MEASURED_MS = 3000;
const REST_MS = 1500;
const FRAME_MS = 1000 / 60;
const MODEL = "qwen3-8b";

const PARAGRAPH =
  "The **early** ferry leaves at eight, and the island lies `42 km` away [S1]. Take a hat, and bring the letter to Bo.\n\n";
const TABLE = "| Day | Leaves |\n|---|---|\n| Monday | 8:15 |\n| Friday | 17:30 |\n\n";
const ANSWER = `## Times\n\n${TABLE}${PARAGRAPH.repeat(3)}`;

interface Frames {
  readonly late: number;
  readonly longestMs: number;
  /** From the arrival of a piece of text until the next picture shows it, for 95 of 100 pieces. */
  readonly shownWithinMs: number;
}

const server = createServer(async (request, response) => {
  if (request.url?.endsWith("/models")) return void response.end(JSON.stringify({ data: [{ id: MODEL }] }));
  // In one piece, a summary of the older messages is wanted.
  if (!(await readText(request)).includes('"stream":true')) {
    const choices = [{ index: 0, message: { role: "assistant", content: "A trip." }, finish_reason: "stop" }];
    return void response.end(JSON.stringify({ id: "summary", model: MODEL, choices }));
  }
  response.writeHead(200, { "content-type": "text/event-stream" });
  const words = ANSWER.repeat(100).match(/\S+\s*/g) ?? [];
  const startedAt = performance.now();
  let sent = 0;
  const timer = setInterval(() => {
    const due = ((performance.now() - startedAt) / 1000) * WORDS_PER_SECOND;
    for (; sent < due; sent += 1) {
      const choices = [{ index: 0, delta: { content: words[sent] }, finish_reason: null }];
      response.write(`data: ${JSON.stringify({ id: "answer", model: MODEL, choices })}\n\n`);
    }
  }, 5);
  response.once("close", () => clearInterval(timer));
});
await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
const display = Display.isInstalled ? await Display.start() : undefined;
const application = new Application({
  ...(display && { display: display.name }),
  environment: { LOCAL_SERVER_BASE_URL: `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1` },
});
try {
  const page = await application.mainPage();
  await welcome(page);
  const threadId = await writeConversation(page);
  await page.evaluate((id) => {
    window.location.hash = `#/ask/${id}`;
  }, threadId);
  await page.waitForSelector("[role=log] article");
  for (let round = 0; round < ROUNDS; round += 1) {
    await sleep(REST_MS);
    report("nobody writes", await watchFrames(page));
    const message = { threadId, prompt: "When does the ferry leave?", modelId: MODEL };
    const { data } = (await ask(page, AgentIpcChannel.STREAM_CHAT, message)) as {
      data: { executionId: string };
    };
    await page.waitForSelector("::-p-text(Writing)");
    report("a model writes", await watchFrames(page));
    await ask(page, AgentIpcChannel.CANCEL_EXECUTION, data);
  }
} finally {
  await application.stop();
  display?.stop();
  server.closeAllConnections();
  server.close();
}

async function welcome(page: Page): Promise<void> {
  const users = new Database(join(application.userDataFolder, "config/database/actors.db"));
  users.exec("UPDATE users SET onboarded = 1");
  users.close();
  await page.reload();
  await page.waitForSelector("nav");
}

async function writeConversation(page: Page): Promise<string> {
  // Opens the database.
  await ask(page, AgentIpcChannel.LIST_THREADS, {});
  const memory = new Database(join(application.userDataFolder, "config/database/memory.db"));
  const connection = new QueryConnection(memory);
  const { id } = await new ThreadManager(connection).create({ agentId: "system-default", vaultId: "" });
  const messages = Array.from({ length: MESSAGES }, (_, index) => {
    const [role, content] =
      index % 2 === 0 ? (["user", "And then?"] as const) : (["assistant", ANSWER] as const);
    const createdAt = new Date(Date.UTC(2026, 0, 1) + index * 60_000).toISOString();
    return { id: `message-${index}`, role, content, stepIndex: 0, tokenCount: 100, createdAt };
  });
  await new MessageStore(connection).append(id, messages);
  memory.close();
  return id;
}

function watchFrames(page: Page): Promise<Frames> {
  return page.evaluate(
    async (channel, measuredMs, frameMs) => {
      const delays: number[] = [];
      const unsubscribe = window.kestrune.on(channel, () => {
        const heardAt = performance.now();
        const log = document.querySelector("[role=log]")!;
        const changes = new MutationObserver(() => {
          changes.disconnect();
          requestAnimationFrame(() => delays.push(performance.now() - heardAt));
        });
        changes.observe(log, { childList: true, characterData: true, subtree: true });
      });
      const frames: number[] = [];
      const endsAt = performance.now() + measuredMs;
      for (let last = performance.now(); last < endsAt; ) {
        const now = await new Promise(requestAnimationFrame);
        frames.push(now - last);
        last = now;
      }
      unsubscribe();
      delays.sort((one, other) => one - other);
      return {
        late: frames.filter((duration) => duration > 1.5 * frameMs).length / frames.length,
        longestMs: Math.max(...frames),
        shownWithinMs: delays[Math.floor(delays.length * 0.95)] ?? 0,
      };
    },
    StreamRendererChannel.AGENT_CHUNK,
    MEASURED_MS,
    FRAME_MS,
  );
}

function report(title: string, { late, longestMs, shownWithinMs }: Frames): void {
  const shown = shownWithinMs > 0 ? `, text shown within ${shownWithinMs.toFixed(0)} ms` : "";
  const frames = `${(100 * late).toFixed(1)} % of frames late, longest ${longestMs.toFixed(0)} ms`;
  console.log(`${title.padEnd(18)}${frames}${shown}`);
}
