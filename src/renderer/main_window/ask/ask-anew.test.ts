/*
 * Checks that askAnew takes its branch back when sending fails, and still passes the error on. The
 * bridge on window is faked, so the requests land in one mock, whose calls are read back
 * afterwards.
 */
import { expect, it, vi } from "vitest";
import { AgentIpcChannel } from "../../../../shared/channels/agent.ts";

const kestrune = { on: vi.fn(), send: vi.fn(), request: vi.fn() };
vi.stubGlobal("window", { kestrune, location: { hash: "#/ask/former" } });
vi.stubGlobal("localStorage", { getItem: () => null, removeItem: () => {} });
/**
 * Imported only after the stubs: a static import would be hoisted above them, and modules that
 * read window or localStorage while loading would not find the fakes.
 */
const { askAnew } = await import("./ask-anew.ts");

const { DELETE_THREADS, GET_THREAD, STREAM_CHAT, UPDATE_THREAD } = AgentIpcChannel;

it("leaves a conversation as it was when its question can't be sent again", async () => {
  // It names no model, so askAnew asks neither for a key nor for leave to send outside.
  const former = { id: "former", status: "active", messageCount: 6 };
  const branch = { id: "branch", status: "active", messageCount: 2 };
  kestrune.request.mockImplementation(async (channel: string, request: { readonly threadId?: string }) => {
    if (channel === STREAM_CHAT) throw new Error("No model answers");
    return channel === GET_THREAD && request.threadId === "former" ? former : branch;
  });
  const question = { threadId: "former", messageId: "m3", text: "And cheese?" };
  await expect(askAnew(question)).rejects.toThrow("No model answers");
  const changes = kestrune.request.mock.calls.filter(([channel]) =>
    [UPDATE_THREAD, DELETE_THREADS].includes(channel),
  );
  // The order is checked too: the former conversation gets its status back before the branch is
  // deleted.
  expect(changes).toEqual([
    [UPDATE_THREAD, { threadId: "former", status: "active" }],
    [DELETE_THREADS, { threadIds: ["branch"] }],
  ]);
});
