import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from "vitest";
import type { Shell } from "../../../shell/api/shell.ts";
import { DIContainer } from "../../core/container/di-container.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { providePlatformShell } from "../../core/platform/platform-shell.ts";
import { CredentialStorage } from "../../database/context/credential-storage.ts";
import { wait } from "../../libs/wait.ts";
import { EncryptionService } from "./encryption-service.ts";
import { PlaintextFallbackRequiredError } from "./plaintext-fallback-required-error.ts";
import { FakeSecureStorage } from "./testing/fake-secure-storage.ts";

beforeEach(() => {
  OTelLoggerFactory.setLogLevel("error");
  vi.spyOn(process, "platform", "get").mockReturnValue("linux");
});

afterEach(() => {
  providePlatformShell(undefined);
  vi.restoreAllMocks();
});

function serviceOver(secureStorage: FakeSecureStorage): EncryptionService {
  providePlatformShell({ secureStorage } as unknown as Shell);
  return new EncryptionService();
}

describe("EncryptionService", () => {
  it("leaves the secure storage alone until a secret is needed", async () => {
    const storage = new FakeSecureStorage();
    const service = serviceOver(storage);
    const opened = vi.fn();
    const waiting = service.whenEncryptionAvailable().then(opened);
    await wait(0);
    expect(service.isEncryptionAvailable()).toBe(false);
    expect([storage.reached, opened.mock.calls.length]).toEqual([0, 0]);
    expect(service.decrypt(service.encrypt("schlüssel 🔑"))).toBe("schlüssel 🔑");
    expect(service.isEncryptionAvailable()).toBe(true);
    await waiting;
  });

  it("uses an open keyring without a question, and finds out when a locked one was opened elsewhere", async () => {
    vi.useFakeTimers();
    onTestFinished(() => void vi.useRealTimers());
    expect(await serviceOver(new FakeSecureStorage()).isKnownToBeLocked()).toBe(false);

    const storage = new FakeSecureStorage();
    storage.isLocked = true;
    storage.unlock = vi.fn(async () => false);
    const service = serviceOver(storage);
    expect(await service.isKnownToBeLocked()).toBe(true);
    await vi.advanceTimersByTimeAsync(5 * 60_000);
    expect(service.isEncryptionAvailable()).toBe(false);
    storage.isLocked = false;
    await vi.advanceTimersByTimeAsync(60_000);
    await service.whenEncryptionAvailable();
    expect(storage.unlock).not.toHaveBeenCalled();
  });

  it("lets work begin where nobody can tell beforehand whether the user will be asked", async () => {
    vi.spyOn(process, "platform", "get").mockReturnValue("darwin");
    const storage = new FakeSecureStorage();
    storage.isLocked = true;
    const service = serviceOver(storage);
    expect([await service.isKnownToBeLocked(), await service.openSilently()]).toEqual([false, false]);
  });

  it("does without a keyring only after the user's consent, and asks again in every run", async () => {
    const first = serviceOver(new FakeSecureStorage("basic_text"));
    await expect(first.prepareForUserInitiatedAccess()).rejects.toThrow(PlaintextFallbackRequiredError);
    expect(() => first.encrypt("key")).toThrow("Failed to encrypt data");
    expect(first.isEncryptionAvailable()).toBe(false);

    await expect(first.prepareForUserInitiatedAccess({ acceptPlaintextFallback: true })).resolves.toBe(true);
    const bytes = first.encrypt("key");
    expect(first.decrypt(bytes)).toBe("key");

    const afterRestart = serviceOver(new FakeSecureStorage("basic_text"));
    expect(() => afterRestart.decrypt(bytes)).toThrow("Failed to decrypt data");
    expect(await afterRestart.acceptPlaintextFallback()).toBe(true);
    expect(afterRestart.decrypt(bytes)).toBe("key");
  });

  it("offers no way around a keyring that is there or another system's missing one", async () => {
    expect(await serviceOver(new FakeSecureStorage()).acceptPlaintextFallback()).toBe(false);
    vi.spyOn(process, "platform", "get").mockReturnValue("darwin");
    const service = serviceOver(new FakeSecureStorage("basic_text"));
    expect(await service.acceptPlaintextFallback()).toBe(false);
    const refusal = service.prepareForUserInitiatedAccess({ acceptPlaintextFallback: true });
    await expect(refusal).rejects.toThrow("not available on this system");
  });

  it("repeats nothing of what it was given when it fails", () => {
    const log = vi.spyOn(OTelLoggerFactory.getLogger("kestrune.services.encryption"), "error");
    const service = serviceOver(new FakeSecureStorage());
    const wrongs: (() => unknown)[] = [
      () => service.encrypt(""),
      () => service.decrypt("sk-123" as unknown as Uint8Array),
      () => service.decrypt(Buffer.from("321-ks")),
    ];
    const messages = wrongs.map((wrong) => {
      try {
        return wrong();
      } catch (error) {
        return [(error as Error).message, (error as Error).cause];
      }
    });
    expect(messages).toEqual([
      ["Failed to encrypt data", undefined],
      ["Failed to decrypt data", undefined],
      ["Failed to decrypt data", undefined],
    ]);
    expect(log.mock.lastCall).toEqual([
      "Decryption failed",
      { scope: "EncryptionService", errorType: "Error" },
    ]);
    expect(JSON.stringify(log.mock.calls)).not.toContain("sk-123");
  });

  it("serves the credentials of execution contexts", () => {
    providePlatformShell({ secureStorage: new FakeSecureStorage() } as unknown as Shell);
    onTestFinished(() => DIContainer.getInstance().reset());
    DIContainer.getInstance().bind(ServiceTokens.EncryptionService, EncryptionService, { type: "singleton" });
    const credentials = new CredentialStorage();
    credentials.setCredential("context-1", "token", "s3cret");
    expect(credentials.getCredential("context-1", "token")).toBe("s3cret");
  });
});
