/*
 * Runs two summaries at once on one shared answer, stops the first and lets both end in the same
 * failure. Only the failure of the second may be left as a notice.
 */
import { expect, it, vi } from "vitest";
import type { AvailableCatalogModel } from "../../../../../shared/models/model-catalog-curation.ts";

const kestrune = { on: vi.fn(), send: vi.fn(), request: vi.fn() };
// Static imports would run before this line, so the modules are loaded after it and find the stub.
vi.stubGlobal("window", { kestrune });
const { compactConversation } = await import("./compact-conversation.ts");
const { toastStore } = await import("../../notifications/notify.ts");

const MODEL = {
  executionTargetId: "local-server:qwen3-8b",
  providerModelId: "qwen3-8b",
} as AvailableCatalogModel;

it("Whoever stops summing up hears nothing more of it, and else why it failed", async () => {
  // Stays open until the first run is stopped, so that its answer comes too late.
  const answer = Promise.withResolvers<object>();
  kestrune.request.mockReturnValue(answer.promise);
  const stopped = compactConversation("thread-1", MODEL);
  const failed = compactConversation("thread-2", MODEL);
  toastStore.value.find(({ id }) => id === "compacting thread-1")?.action?.run();
  answer.resolve({ success: true, data: { status: "failed", artifact: { failureReason: "It is off." } } });
  await Promise.all([stopped, failed]);
  expect(kestrune.send).toHaveBeenCalledOnce();
  expect(toastStore.value.map(({ message }) => message)).toEqual(["It could not be summed up. It is off."]);
});
