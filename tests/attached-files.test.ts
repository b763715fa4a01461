import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it, onTestFinished } from "vitest";
import { SettingsLegacyIpcChannel } from "../shared/channels/settings-legacy.ts";
import { textAt, tinyPdf } from "../src/main/features/import-v2/shared/pdf/testing/tiny-pdf.ts";
import { tempFolder } from "../src/main/libs/testing/temp-folder.ts";
import { ModelServices, type Replying } from "../src/main/services/agent/testing/model-services.ts";
import { ask } from "./support/ask.ts";
import { openSecureStorage } from "./support/open-secure-storage.ts";
import { Person } from "./support/person.ts";
import { settleIn } from "./support/settled-in.ts";
import { startApplication } from "./support/start.ts";

const SAID = "Feed the heron";

/** Looks which files there are, and reads the first one. */
const readFirstFile: Replying = ({ sent, body }) => {
  if (!body.tools) return { text: "They looked at a plan." };
  if (sent.includes(SAID)) return { text: "It says what to feed." };
  const [, workspaceId] = /workspaceId\W+([\w-]{36})/.exec(sent) ?? [];
  const [, logicalPath] = /logicalPath\W+([\w-]+\.pdf)/.exec(sent) ?? [];
  return workspaceId && logicalPath
    ? { calls: [{ name: "fs_workspace_read", input: { workspaceId, logicalPath } }] }
    : { calls: [{ name: "fs_workspace_list", input: {} }] };
};

async function say(ada: Person, question: string): Promise<void> {
  await ada.click("textbox", "Message");
  await ada.type(question);
  await ada.press("Enter");
}

it("A file is read for later questions too, after a restart and by another provider", {
  timeout: 150_000,
}, async () => {
  const services = await ModelServices.start(() => ({ text: "A plan." }));
  onTestFinished(() => services.close());
  services.localModels = [{ id: "qwen3-8b" }];
  const folder = tempFolder();
  const plan = join(folder, "plan.pdf");
  writeFileSync(plan, tinyPdf([textAt(9, 9, SAID)]));
  const report = join(folder, "report.txt");
  writeFileSync(report, "Heron ".repeat(20_000));
  const { environment } = services;
  const first = startApplication({ environment });
  let ada = new Person(await first.mainPage());
  await settleIn(ada);
  await openSecureStorage(ada.page);
  const token = { userInitiated: true, service: "openai", token: "sk-of-ada" };
  await ask(ada.page, SettingsLegacyIpcChannel.SET_TOKEN, token);
  await ada.click("link", "Ask");
  await ada.click("combobox", "Model");
  await ada.click("option", /^qwen3-8b/);
  await ada.drop(report);
  await ada.drop(plan);
  await ada.find("button", "Remove plan.pdf");
  await say(ada, "What is this?");
  await ada.read("A plan.");
  await ada.read("Of “report.txt”, only the beginning was sent along. The assistant can read on.");
  await ada.page.close({ runBeforeUnload: true });
  await first.ended;

  services.reply = readFirstFile;
  services.requests.length = 0;
  const { userDataFolder } = first;
  ada = new Person(await startApplication({ userDataFolder, environment }).mainPage());
  await openSecureStorage(ada.page);
  await ada.click("link", "Ask");
  await ada.click("link", "What is this?");
  await ada.read("A plan.");
  await say(ada, "And what does it say?");
  await ada.read("It says what to feed.");
  expect(services.requests.at(-1)!.sent).toContain(SAID);

  services.requests.length = 0;
  await ada.click("combobox", "Model");
  await ada.click("option", /^GPT-5\.5/);
  await ada.read("“plan.pdf”");
  await ada.click("button", "Go on there");
  await ada.find("heading", "What is this? (continued)");
  await say(ada, "Say it once more.");
  await expect.poll(() => services.requests.at(-1)?.sent, { timeout: 20_000 }).toContain(SAID);
  expect(services.requests.at(-1)).toMatchObject({ service: "openai" });
  await ada.click("button", "About this conversation");
  await ada.find("button", /^plan\.pdf/);
});
