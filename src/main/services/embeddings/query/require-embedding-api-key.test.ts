/*
 * Checks when a provider's key is handed out, when the call fails and when the keyring isn't
 * touched, against a fake keyring instead of the system's.
 */
import { expect, it, vi } from "vitest";
import { requireEmbeddingApiKey } from "./require-embedding-api-key.ts";

function keyring(state: "open" | "locked") {
  // Changes only in `openSilently`, so a key comes back only if opening is tried before readiness
  // is read.
  let isReady = false;
  return {
    secretStore: { retrieveSecret: () => "sk-1" },
    isCloudSecretAccessReady: () => isReady,
    openSilently: vi.fn(async () => {
      isReady = state === "open";
    }),
  };
}

it("uses an open keyring without a click, and waits for a locked one", async () => {
  expect(await requireEmbeddingApiKey("openai", keyring("open"))).toBe("sk-1");
  await expect(requireEmbeddingApiKey("openai", keyring("locked"))).rejects.toMatchObject({
    code: "SECURE_STORAGE_LOCKED",
  });
});

it("leaves the keyring alone for models that need no key", async () => {
  const secrets = keyring("open");
  expect(await requireEmbeddingApiKey("local-llama", secrets)).toBeUndefined();
  expect(secrets.openSilently).not.toHaveBeenCalled();
});
