/*
 * Checks the secret store together with the real repository and encryption service, over a
 * temporary database and a fake secure storage. `start` plays a restart: it binds new services
 * over the same database, so what a second store knows must come from the file and not from the
 * first one's cache. The fake's `reached` counter and its `unlock` answer show when the store
 * would bother the user.
 */
import { beforeEach, describe, expect, it, vi } from "vitest";
import { SecretEventType } from "../../../../shared/channels/secrets.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import type { BusEvent } from "../../core/event-bus/bus-event.ts";
import type { DatabaseInfrastructure } from "../../database/database-infrastructure.ts";
import { tempInfrastructure } from "../../database/testing/temp-infrastructure.ts";
import type { SecretStore } from "./secret-store.ts";
import { bindSecretServices } from "./testing/bind-secret-services.ts";
import { FakeSecureStorage } from "./testing/fake-secure-storage.ts";

const SCOPE = "api-token:openai";

let infrastructure: DatabaseInfrastructure;
let events: BusEvent[];

/** A new process over the same database. */
function start(secureStorage = new FakeSecureStorage()): SecretStore {
  const container = bindSecretServices(infrastructure, secureStorage);
  // The subscriber looks this variable up at each event, so after a restart the tests see only
  // what was published since.
  events = [];
  container.resolve(ServiceTokens.CentralEventBus).subscribe((event) => events.push(event));
  return container.resolve(ServiceTokens.SecretStore);
}

// A database of its own for each test, so no row is carried over into the next.
beforeEach(() => {
  infrastructure = tempInfrastructure();
});

describe("SecretStore", () => {
  it("gives a secret back after a restart and stores it only in encrypted form", () => {
    start().storeSecret(SCOPE, "sk-123");
    const row = infrastructure.connectionManager.getConnection("secrets.db").get("SELECT * FROM secrets");
    expect(row).toMatchObject({ scope: SCOPE, type: "api-token", service: "openai", expires_at: null });
    expect(Object.values(row!).map(String).join()).not.toContain("sk-123");
    expect(start().retrieveSecret(SCOPE)).toBe("sk-123");
  });

  it("reaches the secure storage once for each secret, and never to tell which there are", () => {
    start().storeSecret(SCOPE, "sk-123");
    const storage = new FakeSecureStorage();
    const store = start(storage);
    expect([store.hasSecret(SCOPE), store.listSecretScopes()]).toEqual([true, [SCOPE]]);
    expect(store.listSecretMetadata()).toEqual([store.getSecretMetadata(SCOPE)]);
    // Existence, scopes and metadata come from the database alone, so none of these calls may
    // touch the storage.
    expect(storage.reached).toBe(0);

    store.retrieveSecret(SCOPE);
    // The first read had to decrypt. The second must come from the cache and leave the count as it
    // is, until `cleanup` empties the cache.
    const { reached } = storage;
    expect(store.retrieveSecret(SCOPE)).toBe("sk-123");
    expect(storage.reached).toBe(reached);

    store.cleanup();
    expect(store.retrieveSecret(SCOPE)).toBe("sk-123");
    expect(storage.reached).toBeGreaterThan(reached);
  });

  it("announces each store and each deletion without the secret", () => {
    const store = start();
    store.storeSecret(SCOPE, "sk-123");
    store.storeSecret(SCOPE, "sk-456", { type: "key" });
    expect(store.deleteSecret(SCOPE)).toBe(true);
    expect(store.deleteSecret(SCOPE)).toBe(false);
    expect(store.retrieveSecret(SCOPE)).toBeNull();

    // The second store passes a type of its own, which its event carries. The deletion derives the
    // type from the scope again, hence "api-token", and deleting what is already gone announces
    // nothing.
    const about = { scope: SCOPE, service: "openai", timestamp: expect.any(Number) };
    expect(events.map(({ type, data }) => [type, data])).toEqual([
      [SecretEventType.STORED, { ...about, type: "api-token", isUpdate: false }],
      [SecretEventType.STORED, { ...about, type: "key", isUpdate: true }],
      [SecretEventType.DELETED, { ...about, type: "api-token" }],
    ]);
  });

  it("keeps what is stored and known while the secure storage can't be used", () => {
    start().storeSecret(SCOPE, "sk-123");
    const store = start(new FakeSecureStorage("basic_text"));
    vi.spyOn(process, "platform", "get").mockReturnValue("linux");
    expect(() => store.storeSecret(SCOPE, "sk-456")).toThrow(`Failed to store secret for scope: ${SCOPE}`);
    // The row is there but can't be decrypted, so reading gives null while `hasSecret`, which only
    // asks the database, still says true.
    expect(store.retrieveSecret(SCOPE)).toBeNull();
    expect(store.hasSecret(SCOPE)).toBe(true);
    expect(events).toEqual([]);
    // The failed store never got as far as saving, so the former secret is intact for a start with
    // a working storage.
    expect(start().retrieveSecret(SCOPE)).toBe("sk-123");
  });

  it("has everybody who needs a secret wait for the same password, and nobody else", async () => {
    start().storeSecret(SCOPE, "sk-123");
    const storage = new FakeSecureStorage();
    storage.isLocked = true;
    // Stays unanswered until the test resolves it, like a password prompt left open.
    const answer = Promise.withResolvers<boolean>();
    storage.unlock = () => answer.promise;
    const store = start(storage);
    // Nothing is stored under this scope, so the call must not wait for the password. If it did,
    // the test would hang here, as the answer comes later.
    expect(await store.fetchSecret("api-token:xai")).toBeNull();
    const waiting = [store.fetchSecret(SCOPE), store.saveSecret("api-token:xai", "xai-1")];
    // While both callers wait, the synchronous calls return at once: null for the secret, and the
    // list without the one still being saved.
    expect([store.retrieveSecret(SCOPE), store.listSecretScopes()]).toEqual([null, [SCOPE]]);
    answer.resolve(true);
    expect(await Promise.all(waiting)).toEqual(["sk-123", undefined]);
    expect(store.retrieveSecret("api-token:xai")).toBe("xai-1");
  });

  it("refuses an empty secret and finds nothing under an empty scope", () => {
    const store = start();
    expect(() => store.storeSecret(SCOPE, "")).toThrow(`Failed to store secret for scope: ${SCOPE}`);
    expect(store.hasSecret(SCOPE)).toBe(false);
    // An empty scope is an error inside the store, but the caller only sees the same answers as
    // for an unknown scope.
    const answers = [store.retrieveSecret(""), store.getSecretMetadata(""), store.deleteSecret("")];
    expect(answers).toEqual([null, null, false]);
  });
});
