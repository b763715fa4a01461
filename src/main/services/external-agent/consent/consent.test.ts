import { readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it, vi } from "vitest";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import { type ConsentRequest, computeConsentId } from "./consent-receipt.ts";
import { ConsentReceiptFilePersistence } from "./consent-receipt-file-persistence.ts";
import { ExternalRuntimeConsentStore } from "./external-runtime-consent-store.ts";

const REQUEST: ConsentRequest = {
  userId: "anna",
  vaultId: "vault-1",
  threadId: "a",
  providerKind: "openai",
  externalRuntimeInstanceId: "model",
  consentVersion: "1",
};

it.each<[string, Partial<ConsentRequest>, Partial<ConsentRequest>, boolean]>([
  ["a vault's consent in another conversation", {}, { threadId: "b", scope: "thread" }, true],
  ["a conversation's consent in itself", { scope: "thread" }, { scope: "thread" }, true],
  ["a conversation's consent in another", { scope: "thread" }, { threadId: "b", scope: "thread" }, false],
  ["a conversation's consent for the vault", { scope: "thread" }, {}, false],
  ["consent to egress for trust", {}, { consentKind: "local_runtime_trust" }, false],
  ["an earlier wording", {}, { consentVersion: "2" }, false],
  ["another user", {}, { userId: "ben" }, false],
])("%s", (_, granted, asked, isActive) => {
  const store = new ExternalRuntimeConsentStore();
  store.record({ ...REQUEST, ...granted });
  expect(store.hasActive({ ...REQUEST, ...asked })).toBe(isActive);
});

it("keeps what was granted, and revokes it from any conversation", async () => {
  const path = join(tempFolder(), "consents", "consent.json");
  const open = async () => {
    const store = new ExternalRuntimeConsentStore(new ConsentReceiptFilePersistence(path));
    await store.initialize();
    return store;
  };
  await (await open()).recordAndPersist(REQUEST);
  const store = await open();
  expect(store.hasActive(REQUEST)).toBe(true);
  await store.revokeAndPersist({ ...REQUEST, threadId: "b" });
  expect((await open()).hasActive(REQUEST)).toBe(false);
  await store.recordAndPersist(REQUEST);
  expect((await open()).list()).toEqual([{ ...REQUEST, grantedAt: expect.any(Number) }]);
});

it("takes back what could not be saved", async () => {
  const save = vi.fn().mockRejectedValueOnce(new Error("disk full")).mockResolvedValueOnce(undefined);
  const store = new ExternalRuntimeConsentStore({ load: async () => [], save });
  await expect(store.recordAndPersist(REQUEST)).rejects.toThrow("disk full");
  expect(store.list()).toEqual([]);
  await store.recordAndPersist(REQUEST);
  save.mockRejectedValueOnce(new Error("disk full"));
  await expect(store.revokeAndPersist(REQUEST)).rejects.toThrow("disk full");
  expect(store.hasActive(REQUEST)).toBe(true);
});

it("takes back all changes of one moment that could not be saved", async () => {
  const save = () => Promise.reject(new Error("disk full"));
  const store = new ExternalRuntimeConsentStore({ load: async () => [], save });
  await Promise.allSettled([store.recordAndPersist(REQUEST), store.revokeAndPersist(REQUEST)]);
  expect(store.list()).toEqual([]);
});

it("takes a damaged file for no consent, and doesn't overwrite it", async () => {
  const folder = tempFolder();
  const path = join(folder, "consent.json");
  const damaged = JSON.stringify([{ ...REQUEST, grantedAt: 1 }, { userId: "anna" }]);
  writeFileSync(path, damaged);
  const store = new ExternalRuntimeConsentStore(new ConsentReceiptFilePersistence(path));
  await store.initialize();
  expect(store.hasActive(REQUEST)).toBe(false);
  await store.recordAndPersist(REQUEST);
  const [current, aside, ...others] = readdirSync(folder).sort();
  expect([current, others]).toEqual(["consent.json", []]);
  expect(readFileSync(join(folder, aside!), "utf8")).toBe(damaged);
});

it("saves also when somebody has removed the damaged file", async () => {
  const path = join(tempFolder(), "consent.json");
  writeFileSync(path, "damaged");
  const store = new ExternalRuntimeConsentStore(new ConsentReceiptFilePersistence(path));
  await store.initialize();
  rmSync(path);
  await store.recordAndPersist(REQUEST);
  expect(readFileSync(path, "utf8")).toContain(REQUEST.userId);
});

it("names the same consent alike, whether its defaults are written out or not", () => {
  const whole = { ...REQUEST, consentKind: "data_egress", scope: "vault_provider" } as const;
  expect(computeConsentId(REQUEST)).toBe(computeConsentId(whole));
  expect(computeConsentId(REQUEST)).not.toBe(computeConsentId({ ...REQUEST, scope: "thread" }));
});
