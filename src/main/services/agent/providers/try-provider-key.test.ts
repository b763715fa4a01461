import { afterAll, beforeAll, describe, expect, it } from "vitest";
import type { CloudProviderType } from "../credentials/provider-credentials.ts";
import { ModelServices } from "../testing/model-services.ts";
import { tryProviderKey } from "./try-provider-key.ts";

const PROVIDERS: readonly CloudProviderType[] = ["openai", "google", "anthropic", "xai"];

let services: ModelServices;

beforeAll(async () => {
  services = await ModelServices.start();
});
afterAll(() => services.close());

describe.each(PROVIDERS)("A key of %s", (type) => {
  it.each([
    ["accepted", { text: "Yes." }],
    // All that it may say has gone into its thoughts.
    ["accepted", { reasoning: "Shall I?" }],
    // The account only lacks the model that was asked.
    ["accepted", { refusal: "unknown-model" }],
    ["wrong-key", { refusal: "wrong-key" }],
    ["empty-account", { refusal: "empty-account" }],
    ["rate-limit", { refusal: "rate-limit" }],
    ["provider-down", { refusal: "provider-down" }],
  ] as const)("is %s when the reply is %j", async (verdict, reply) => {
    services.reply = () => reply;
    expect(await tryProviderKey(type, "key-1", services.baseUrls[type])).toBe(verdict);
  });

  it("is known as untried without a network, and as wrong when nothing could send it", async () => {
    expect(await tryProviderKey(type, "key-1", "http://127.0.0.1:9/v1")).toBe("no-connection");
    expect(await tryProviderKey(type, "key–1", "http://127.0.0.1:9/v1")).toBe("wrong-key");
  });
});
