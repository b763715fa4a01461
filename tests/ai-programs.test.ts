import { Client } from "@modelcontextprotocol/sdk/client/index.js";
import { StdioClientTransport } from "@modelcontextprotocol/sdk/client/stdio.js";
import { expect, it, onTestFinished } from "vitest";
import type { McpClientConfig } from "../shared/mcp-bridge/bridge-status.ts";
import { Person } from "./support/person.ts";
import { settleIn } from "./support/settled-in.ts";
import { startApplication } from "./support/start.ts";
import { until } from "./support/until.ts";

/** Longer than a question that has just come ignores clicks. */
const SETTLED_MS = 700;

it("An AI program uses the vault with what the settings give it", { timeout: 120_000 }, async () => {
  const application = startApplication();
  const ada = new Person(await application.mainPage());
  await settleIn(ada);
  await ada.click("link", "Settings");
  await ada.click("link", "Connections");
  await ada.read("No program.");
  const shown = await ada.page.waitForSelector("pre::-p-text(mcpServers)");
  const text = await shown!.evaluate(({ textContent }) => textContent!);
  const { command, args, env } = (JSON.parse(text) as McpClientConfig).mcpServers.kestrune;

  const client = new Client({ name: "Bird Watcher", version: "1.0.0" });
  // It brings no PATH of its own.
  const settings = { command, args: [...args], env: { ...env, PATH: "" } };
  await client.connect(new StdioClientTransport({ ...settings, stderr: "ignore" }));
  onTestFinished(() => client.close());
  const { tools } = await client.listTools();
  expect(tools.map(({ name }) => name)).toContain("vault_search_lexical");
  await ada.read("Bird Watcher since");
  await client.callTool({ name: "vault_search_lexical", arguments: { query: "kestrel" } });
  await ada.read("Read by Bird Watcher");

  const creation = client.callTool({ name: "project_create", arguments: { name: "Kestrels" } });
  await ada.click("link", /question/);
  await ada.read("The program “Bird Watcher” asks");
  await new Promise((resolve) => setTimeout(resolve, SETTLED_MS));
  await ada.click("button", "Allow");
  expect(await creation).not.toHaveProperty("isError");
  await ada.read("Kestrels");
  await ada.click("radio", "History");
  await ada.read("Project created by “Bird Watcher”");

  await ada.click("link", "Settings");
  await ada.click("link", "Connections");
  await ada.click("switch", "Let AI programs use Kestrune");
  await until(async () => !(await ada.examine("button", "Copy")));
  await expect(client.listTools()).rejects.toThrow(/Socket closed|Not connected/);
});
