import type { ShellSecureStorage } from "../../../shell/api/shell.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { getPlatformShell } from "../../core/platform/platform-shell.ts";
import { errorTypeOf } from "../../libs/error-type-of.ts";
import { PlaintextFallbackRequiredError } from "./plaintext-fallback-required-error.ts";

export interface SecretAccessOptions {
  readonly acceptPlaintextFallback?: boolean;
}

const UNAVAILABLE = "OS-backed encryption is not available on this system";
const LOOK_AGAIN_MS = 60_000;

/**
 * Encrypts secrets with the system's secure storage. Reaching that storage may show an unlock prompt, so nothing
 * does before a secret is needed or the user asks for it. While the user is asked, everything else goes on: `encrypt` and
 * `decrypt` only work once `fetchKey` has come to its end.
 */
export class EncryptionService {
  readonly serviceName = "EncryptionService";
  readonly #attributes = { scope: this.serviceName };
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.services.encryption");
  readonly #opening = Promise.withResolvers<void>();
  #availability = false;
  #plaintextFallbackAccepted = false;
  #nextLook: NodeJS.Timeout | undefined;

  constructor() {
    this.#logger.info("EncryptionService created without touching the secure storage", this.#attributes);
  }

  /** Whether encryption has worked in this run. Never prompts. */
  isEncryptionAvailable(): boolean {
    return this.#availability;
  }

  /** Settles as soon as encryption works in this run, which the user may allow hours later, or never. Never prompts. */
  whenEncryptionAvailable(): Promise<void> {
    return this.#opening.promise;
  }

  /** Has the system ask for a password where that is needed. Never fails: `encrypt` and `decrypt` do without the key. */
  fetchKey(): Promise<void> {
    return this.#secureStorage.open();
  }

  /**
   * Whether secrets can be read now without asking the user anything. An open keyring of Linux is used right away. A locked
   * one is looked at again and again, since the user may open it for another program: `whenEncryptionAvailable` tells.
   */
  async openSilently(): Promise<boolean> {
    if (!this.#availability && (await this.#secureStorage.opensSilently())) {
      await this.fetchKey();
      if (this.#secureStorage.isAvailable()) this.#noteAvailability();
    }
    if (!this.#availability && process.platform === "linux") this.#lookAgainLater();
    return this.#availability;
  }

  /** Whether work that nobody has just asked for has to wait. Only on Linux is it known before the user is asked. */
  async isKnownToBeLocked(): Promise<boolean> {
    return process.platform === "linux" && !(await this.openSilently());
  }

  /** Fails with `PlaintextFallbackRequiredError` where only the user's consent is missing. */
  async prepareForUserInitiatedAccess(options: SecretAccessOptions = {}): Promise<true> {
    await this.fetchKey();
    if (!this.#checkEncryptionAvailable()) {
      if (!this.#isLinuxPlaintextFallback()) throw this.#unavailable();
      if (options.acceptPlaintextFallback !== true) throw new PlaintextFallbackRequiredError();
      this.#enablePlaintextFallback();
      return true;
    }
    this.#noteAvailability();
    this.#logger.info("EncryptionService prepared successfully", this.#attributes);
    return true;
  }

  async detectBackend(): Promise<string> {
    await this.fetchKey();
    return this.#secureStorage.backendName();
  }

  async acceptPlaintextFallback(): Promise<boolean> {
    await this.fetchKey();
    if (!this.#isLinuxPlaintextFallback()) return false;
    this.#enablePlaintextFallback();
    return true;
  }

  encrypt(secret: string): Uint8Array {
    return this.#concealFailure("Encryption failed", "Failed to encrypt data", () => {
      if (typeof secret !== "string" || secret === "") {
        throw new TypeError("Invalid secret provided for encryption");
      }
      this.#ensureAvailableForOperation();
      return this.#secureStorage.encrypt(secret);
    });
  }

  decrypt(bytes: Uint8Array): string {
    return this.#concealFailure("Decryption failed", "Failed to decrypt data", () => {
      if (!(bytes instanceof Uint8Array)) throw new TypeError("Invalid encrypted data: not a Buffer");
      this.#ensureAvailableForOperation();
      return this.#secureStorage.decrypt(bytes);
    });
  }

  /** Whether there is a keyring now, and was none when something was stored. */
  canProtectFormer(): boolean {
    return this.#secureStorage.isAvailable() && this.#secureStorage.hasPlainTextKey();
  }

  /** Encrypts anew what was stored without a keyring. Gives nothing for all else. */
  protect(bytes: Uint8Array): Uint8Array | undefined {
    return this.#secureStorage.needsPlainTextKey(bytes) ? this.encrypt(this.decrypt(bytes)) : undefined;
  }

  /** To be called when nothing needs it any more. */
  deletePlainTextKey(): void {
    this.#secureStorage.deletePlainTextKey();
    this.#logger.info("All secrets are protected by the keyring now", this.#attributes);
  }

  get #secureStorage(): ShellSecureStorage {
    return getPlatformShell().secureStorage;
  }

  #checkEncryptionAvailable(): boolean {
    if (this.#secureStorage.isAvailable()) return true;
    return this.#plaintextFallbackAccepted && this.#isLinuxPlaintextFallback();
  }

  #isLinuxPlaintextFallback(): boolean {
    return process.platform === "linux" && this.#secureStorage.backendName() === "basic_text";
  }

  #enablePlaintextFallback(): void {
    // biome-ignore lint/correctness/useHookAtTopLevel: its name only looks like a React hook's.
    this.#secureStorage.usePlainText(true);
    this.#plaintextFallbackAccepted = true;
    this.#noteAvailability();
    this.#logger.warn("Linux plaintext secure-storage fallback explicitly accepted", this.#attributes);
  }

  #ensureAvailableForOperation(): void {
    if (!this.#checkEncryptionAvailable()) throw this.#unavailable();
    this.#noteAvailability();
  }

  #lookAgainLater(): void {
    clearTimeout(this.#nextLook);
    this.#nextLook = setTimeout(() => void this.openSilently(), LOOK_AGAIN_MS).unref();
  }

  #noteAvailability(): void {
    clearTimeout(this.#nextLook);
    this.#availability = true;
    this.#opening.resolve();
  }

  #unavailable(): Error {
    this.#logger.error(UNAVAILABLE, this.#attributes);
    return new Error(UNAVAILABLE);
  }

  // The cause stays here: its message could repeat what was to be protected.
  #concealFailure<Result>(record: string, message: string, work: () => Result): Result {
    try {
      return work();
    } catch (error) {
      this.#logger.error(record, { ...this.#attributes, errorType: errorTypeOf(error) });
      throw new Error(message);
    }
  }
}
