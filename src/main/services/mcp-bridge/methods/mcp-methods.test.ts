import { expect, it } from "vitest";
import { createMcpHandlerRegistry } from "./create-mcp-handler-registry.ts";
import { McpSessionIdentityStore } from "./mcp-session-identity-store.ts";
import { SessionRateLimiter } from "./session-rate-limiter.ts";

function startMethods() {
  let now = 0;
  const calls: unknown[] = [];
  const registry = createMcpHandlerRegistry({
    appVersion: "1.0.0",
    toolAdapter: {
      getMcpTools: async () => [],
      dispatch: async (...call) => {
        calls.push(call.slice(0, 2));
        return { content: [] };
      },
    },
    rateLimiter: new SessionRateLimiter({ callsPerWindow: 2, windowMs: 10_000, clock: () => now }),
    identityStore: new McpSessionIdentityStore(),
  });
  const ask = (method: string, params: unknown, connectionId = "a") =>
    registry.handle(method, params, { traceId: "t", timestamp: 0, authenticated: true, connectionId });
  const wait = (ms: number) => {
    now += ms;
  };
  return { ask, calls, wait };
}

it("counts the calls of a client, however often it connects", async () => {
  const { ask, calls, wait } = startMethods();
  const isRefused = async (connectionId: string) => {
    const answer = await ask("tools/call", { name: "note_read" }, connectionId);
    return (answer as { _meta?: { retryAfterSeconds: number } })._meta?.retryAfterSeconds;
  };
  const introduce = (connectionId: string, name: string) =>
    ask("initialize", { clientInfo: { name, version: "1" } }, connectionId);
  // Those that haven't introduced themselves count as one.
  expect([await isRefused("a"), await isRefused("b"), await isRefused("c")]).toEqual([
    undefined,
    undefined,
    6,
  ]);
  expect(calls).toEqual([
    ["note_read", {}],
    ["note_read", {}],
  ]);
  await introduce("a", "Claude");
  await introduce("b", "Claude");
  await introduce("b", "Somebody else");
  expect([await isRefused("a"), await isRefused("b"), await isRefused("b")]).toEqual([
    undefined,
    undefined,
    6,
  ]);
  wait(6000);
  expect([await isRefused("a"), await isRefused("b")]).toEqual([undefined, 5]);
});

it("answers with its version of the protocol, and fills in prompts", async () => {
  const { ask } = startMethods();
  const clientInfo = { name: "Claude", version: "1" };
  expect(await ask("initialize", { protocolVersion: "2030-01-01", clientInfo })).toMatchObject({
    protocolVersion: "2024-11-05",
  });
  await expect(ask("initialize", {})).rejects.toThrow();
  await expect(ask("tools/steal", {})).rejects.toMatchObject({ code: -32601 });
  const prompt = (given: object) => ask("prompts/get", { name: "look-back", arguments: given });
  expect(await prompt({ period: "May" })).toMatchObject({
    messages: [
      { role: "user", content: { type: "text", text: expect.stringContaining("\n- period: May\n") } },
    ],
  });
  await expect(prompt({ period: "" })).rejects.toThrow("Missing required argument: period");
  await expect(ask("prompts/get", { name: "x" })).rejects.toThrow("Unknown prompt: x. Available prompts: ");
});
