import { expect, it } from "vitest";
import { CredentialStorage, type TextEncryption } from "./credential-storage.ts";

const reversing: TextEncryption = {
  encrypt: (text) => Buffer.from(text).reverse(),
  // The bytes are copied first because reverse works in place and would otherwise alter the stored
  // value.
  decrypt: (bytes) => Buffer.from(bytes).reverse().toString(),
};

it("gives back what was stored and counts each access", () => {
  const storage = new CredentialStorage(() => reversing);
  storage.setCredential("context-1", "token", "s3cret");
  expect(storage.getCredential("context-1", "token")).toBe("s3cret");
  // Overwriting keeps the access count, which is why the metadata below still shows the one
  // earlier read.
  storage.setCredential("context-1", "token", "newer");
  storage.setCredential("context-1", "password", "other");
  expect(storage.getCredential("context-2", "token")).toBeUndefined();
  expect(storage.listCredentialKeys("context-1")).toEqual(["password", "token"]);
  const metadata = storage.getCredentialMetadata("context-1", "token");
  expect(metadata).toMatchObject({ accessCount: 1, lastAccessedAt: expect.any(Number) });
  expect(metadata).not.toHaveProperty("encryptedValue");
});

it("keeps nothing, and says so, without an encryption service", () => {
  const storage = new CredentialStorage();
  expect(() => storage.setCredential("context-1", "token", "s3cret")).toThrow("encryption service");
  expect(storage.count).toBe(0);
  // The failed attempt is logged even though no credential was stored.
  expect(storage.getAuditLog("context-1")).toMatchObject([{ action: "set", success: false }]);
});

it("records each access, the newest ten thousand of them", () => {
  const storage = new CredentialStorage(() => reversing);
  storage.setCredential("context-1", "token", "s3cret");
  storage.removeCredential("context-1", "token");
  storage.removeCredential("context-1", "token");
  expect(storage.getAuditLog("context-1", 2)).toMatchObject([
    { action: "remove", success: false, errorMessage: "Credential not found" },
    { action: "remove", success: true },
  ]);
  // Three entries exist already, so 9998 more make 10,001 and push out the oldest, the set. Two
  // remain for context-1. Reads of a missing credential are logged too.
  for (let access = 0; access < 9998; access += 1) storage.getCredential("context-2", "token");
  expect(storage.getAuditLog("context-1")).toHaveLength(2);
  expect(storage.getAuditLog("context-2", 20_000)).toHaveLength(9998);
});
