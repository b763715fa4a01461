import type { Page } from "puppeteer-core";
import { expect, it, onTestFinished } from "vitest";
import type { ThreadHistoryPage } from "../shared/agent/agent-threads.ts";
import type { StreamChatResult } from "../shared/agent/stream-chat.ts";
import { AgentIpcChannel } from "../shared/channels/agent.ts";
import { ModelServices } from "../src/main/services/agent/testing/model-services.ts";
import { ask } from "./support/ask.ts";
import { startApplication } from "./support/start.ts";
import { until } from "./support/until.ts";

it("An answer that a crash has broken off is written after the next start", async () => {
  const services = await ModelServices.start(() => ({ text: "One moment", ending: "never" }));
  onTestFinished(() => services.close());
  const { environment } = services;
  const first = startApplication({ environment });
  const page = await first.mainPage();
  const message = { prompt: "Are you there?", modelId: "qwen3-8b" };
  const { threadId } = await read<StreamChatResult>(page, AgentIpcChannel.STREAM_CHAT, message);
  await until(async () => services.requests.some(({ sent }) => sent.includes("Are you there?")));
  first.process.kill("SIGKILL");
  await first.ended;

  services.reply = () => ({ text: "Yes, I am." });
  const restarted = startApplication({ environment, userDataFolder: first.userDataFolder });
  const nextPage = await restarted.mainPage();
  const readTexts = async () => {
    const history = await read<ThreadHistoryPage>(nextPage, AgentIpcChannel.GET_HISTORY, { threadId });
    return history.messages.map(({ content }) => content);
  };
  await until(async () => (await readTexts()).includes("Yes, I am."));
  expect(await readTexts()).toEqual(["Are you there?", "Yes, I am."]);
});

async function read<Answer>(page: Page, channel: string, request: object): Promise<Answer> {
  return ((await ask(page, channel, request)) as { data: Answer }).data;
}
