import { beforeEach, expect, it, vi } from "vitest";
import { LOGGING_CHANNELS } from "../../../../shared/channels/logging.ts";
import { SettingsLegacyIpcChannel } from "../../../../shared/channels/settings-legacy.ts";
import { ask, askForOutcome } from "./ask.ts";
import { askOlder } from "./ask-older.ts";

const main = vi.hoisted(() => ({ answer: undefined as unknown }));

vi.mock("./bridge.ts", () => ({ bridge: { request: async () => main.answer } }));

const channel = LOGGING_CHANNELS.GET_CONFIG;
const inEnvelope = (fields: object) => ({ type: channel, metadata: {}, ...fields });

beforeEach(() => {
  main.answer = undefined;
});

it.each([
  ["an envelope", inEnvelope({ success: true, data: { debugMode: true } })],
  ["an older answer", { debugMode: true }],
])("gives what worked from %s", async (_form, answer) => {
  main.answer = answer;
  expect(await ask(channel)).toEqual({ debugMode: true });
});

it.each([
  ["an envelope", inEnvelope({ success: false, error: { code: "GONE", message: "No log" } }), "GONE"],
  ["an acknowledgement", inEnvelope({ accepted: false, message: "No log" }), "UNKNOWN_ERROR"],
  ["an answer", inEnvelope({ success: true, data: { success: false, error: "No log" } }), "UNKNOWN_ERROR"],
  ["a refusal", inEnvelope({ data: { accepted: false, message: "No log", errorCode: "BUSY" } }), "BUSY"],
  ["an older answer", { success: false, message: "No log", code: "NOT_FOUND" }, "NOT_FOUND"],
])("fails with the reason in %s", async (_form, answer, code) => {
  main.answer = answer;
  await expect(ask(channel)).rejects.toMatchObject({
    name: "RequestError",
    message: "No log",
    code,
    channel,
  });
});

it("leaves it to those who want the outcome what a refusal means", async () => {
  const outcome = { success: false, message: "Nothing runs" };
  main.answer = inEnvelope({ success: true, data: outcome });
  expect(await askForOutcome(channel)).toEqual(outcome);
});

it("fails with what is wrong where the status says so", async () => {
  const request = { service: "readwise" };
  main.answer = { status: "missing", message: "No token found", data: null };
  expect(await askOlder(SettingsLegacyIpcChannel.GET_TOKEN_METADATA, request)).toBeNull();
  main.answer = { status: "error", message: "Storage failed", data: { state: "failed", error: "Locked" } };
  await expect(askOlder(SettingsLegacyIpcChannel.GET_TOKEN_METADATA, request)).rejects.toThrow("Locked");
});
