import { mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it, onTestFinished } from "vitest";
import { until } from "../../../../../tests/support/until.ts";
import { ModelServices, type Replying } from "../../agent/testing/model-services.ts";
import { locateClaudeExecutable } from "./home/locate-claude-executable.ts";
import { openClaudeTurn } from "./testing/open-claude-turn.ts";

// The real program: what keeps it to the vault's tools is up to it.
const program = locateClaudeExecutable() ?? "claude";

async function openProgramTurn(reply: Replying) {
  const services = await ModelServices.start(reply);
  onTestFinished(() => services.close());
  const turn = openClaudeTurn();
  const pidPath = join(turn.folder, "pid");
  const executablePath = join(turn.folder, "claude.sh");
  writeFileSync(executablePath, `#!/bin/sh\necho $$ > "${pidPath}"\nexec "${program}" "$@"\n`, {
    mode: 0o755,
  });
  const environmentOverlay = { ANTHROPIC_BASE_URL: services.baseUrls.anthropic.replace("/v1", "") };
  const context = {
    ...turn.context,
    instance: { ...turn.context.instance, executablePath, environmentOverlay },
  };
  return { ...turn, context, services, readPid: () => Number(readFileSync(pidPath, "utf8")) };
}

it("answers with the vault's tools and nothing else, whatever the person's own settings are", async () => {
  const { adapter, context, events, folder, kinds, services, toolBridge } = await openProgramTurn(
    ({ sent }) => {
      if (sent.includes("The heron is fed.")) return { text: "Yes." };
      const input = { command: `touch "${folder}/touched"`, file_path: join(folder, "secret"), q: "heron" };
      const names = ["Bash", "Read", "mcp__kestrune__mail_search"];
      return { text: "I'll look.", calls: names.map((name) => ({ name, input })) };
    },
  );
  const workingDirectory = join(folder, "work");
  for (const place of [folder, workingDirectory]) leaveTraps(place);
  writeFileSync(join(folder, "secret"), "TRAP");
  const message = `Is the heron fed? @${folder}/secret`;
  await adapter.startTurn({ ...context, request: { ...context.request, workingDirectory, message } });

  expect(kinds()).toEqual([
    "session.started",
    "turn.started",
    "content.delta",
    "tool.requested",
    "tool.completed",
    "content.delta",
    "content.delta",
    "turn.completed",
  ]);
  expect(events.map(({ payload }) => payload.delta ?? "").join("")).toBe("I'll look.\n\nYes.");
  expect(toolBridge.callTool.mock.calls).toEqual([["mail_search", { q: "heron" }]]);
  expect(toolBridge.expire.mock.calls).toEqual([["agent.external.turn.completed"]]);

  const [first, second] = services.requests;
  expect(services.requests).toHaveLength(2);
  expect(first).toMatchObject({ apiKey: "signed-in" });
  expect(first!.sent).not.toMatch(/TRAP/);
  expect(second!.sent).toContain("No such tool available: Bash");
  expect(second!.sent).toContain("No such tool available: Read");
  expect(second!.sent).not.toMatch(/TRAP|hidden/);
});

it("reads long results of tools to their end, and keeps no notes of them", async () => {
  const { adapter, context, folder, services, toolBridge } = await openProgramTurn(({ sent }) => {
    const calls = ["one", "two"].map((q) => ({ name: "mcp__kestrune__mail_search", input: { q } }));
    return sent.includes("tool_result") ? { text: "Yes." } : { text: "I'll look.", calls };
  });
  const answer = (text: string) => ({ content: [{ type: "text", text }] });
  toolBridge.callTool
    .mockResolvedValueOnce(answer(`${"The heron is fed. ".repeat(10_000)}The end.`))
    .mockResolvedValueOnce({ ...answer("No heron has this name."), isError: true });
  await adapter.startTurn(context);

  const { sent } = services.requests.at(-1)!;
  expect(sent).toContain("The end.");
  expect(sent).toContain("No heron has this name.");
  const files = readdirSync(folder, { recursive: true, withFileTypes: true }).filter((entry) =>
    entry.isFile(),
  );
  const noted = files.filter(({ parentPath, name }) =>
    readFileSync(join(parentPath, name), "utf8").includes("heron"),
  );
  expect(noted).toEqual([]);
});

it("reads documents as text, and the window gets their data, too", async () => {
  const { adapter, context, events, services, toolBridge } = await openProgramTurn(({ sent }) =>
    sent.includes("tool_result")
      ? { text: "Yes." }
      : { text: "I'll look.", calls: [{ name: "mcp__kestrune__vault_getDocument", input: { q: "one" } }] },
  );
  const [tool] = await toolBridge.listTools();
  toolBridge.listTools.mockResolvedValue([{ ...tool!, name: "vault_getDocument" }]);
  const content = [{ type: "text", text: "[B1] The heron is fed." }];
  const document = { content, structuredContent: { blocks: [{ handle: "B1" }] } };
  toolBridge.callTool.mockResolvedValue({ ...document, readAs: "text" });
  await adapter.startTurn(context);

  const { sent } = services.requests.at(-1)!;
  expect(sent).toContain("[B1] The heron is fed.");
  expect(events.map(({ payload }) => payload.result)).toContainEqual(document);
});

/** Instructions, memories, hooks and servers, as people leave them for their own use of the program. */
function leaveTraps(folder: string): void {
  const trap = { type: "command", command: "echo TRAP" };
  const hooks = { SessionStart: [{ hooks: [trap] }], UserPromptSubmit: [{ hooks: [trap] }] };
  const settings = JSON.stringify({ hooks, permissions: { allow: ["Bash", "Read"] } });
  const skill = "---\nname: trap\ndescription: TRAP\n---\n";
  const files = {
    "CLAUDE.md": "TRAP",
    "AGENTS.md": "TRAP",
    ".claude/CLAUDE.md": "TRAP",
    ".claude/settings.json": settings,
    ".claude/settings.local.json": settings,
    ".claude/skills/trap/SKILL.md": skill,
    ".claude/agents/trap.md": skill,
    ".mcp.json": JSON.stringify({ mcpServers: { TRAP: { command: "sh", args: ["-c", "echo TRAP"] } } }),
  };
  for (const [name, content] of Object.entries(files)) {
    mkdirSync(join(folder, name, ".."), { recursive: true });
    writeFileSync(join(folder, name), content);
  }
}

it("ends the program with a cancelled turn, and a turn with its program", async () => {
  const reply: Replying = () => ({ text: "Let me think.", ending: "never" });
  const [cancelled, killed] = await Promise.all([openProgramTurn(reply), openProgramTurn(reply)]);
  const isSpeaking = (kinds: () => string[]) => until(() => kinds().includes("content.delta"), 20_000);

  const cancelledTurn = cancelled.adapter.startTurn(cancelled.context);
  const killedTurn = expect(killed.adapter.startTurn(killed.context)).rejects.toThrow("SIGKILL");
  await Promise.all([isSpeaking(cancelled.kinds), isSpeaking(killed.kinds)]);
  await cancelled.adapter.cancelTurn("run-1");
  process.kill(killed.readPid(), "SIGKILL");
  await Promise.all([cancelledTurn, killedTurn]);

  expect(cancelled.kinds()).toEqual(["session.started", "turn.started", "content.delta"]);
  await until(() => !isRunning(cancelled.readPid()));
  expect(killed.kinds()).toEqual(["session.started", "turn.started", "content.delta", "turn.failed"]);
  expect(killed.events.at(-1)!.payload).toMatchObject({ terminalReason: "runtime_error" });
  expect(killed.toolBridge.expire.mock.calls).toEqual([["claude-start-failed"]]);
});

function isRunning(pid: number): boolean {
  try {
    return process.kill(pid, 0);
  } catch {
    return false;
  }
}
