import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";
import { existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import { createRequire } from "node:module";
import { dirname } from "node:path";
import type { ShellSecureStorage } from "../api/shell.ts";

/** The one entry that we keep in the system's keyring. */
export interface KeyringEntry {
  getSecret(): ArrayLike<number> | null;
  setSecret(secret: Uint8Array): void;
}

type KeyringError = Error & { readonly code?: string };

const CIPHER = "aes-256-gcm";
const KEY_BYTES = 32;
const NONCE_BYTES = 12;
const TAG_BYTES = 16;

/** For so long, whoever has not unlocked the keyring isn't asked again: one deed may need it several times. */
const REFUSAL_HOLDS_MS = 2_000;

/** The first of the encrypted bytes says which key made them. */
const KeySource = { KEYRING: 1, FILE: 2 } as const;

const BACKEND_NAMES: Partial<Record<NodeJS.Platform, string>> = {
  darwin: "keychain",
  win32: "credential_manager",
};

/** Encrypts with one random key, which the system's keyring keeps. Nothing here touches it before its first use. */
export class KeyringStorage implements ShellSecureStorage {
  readonly #keyFile: () => string;
  readonly #openEntry: () => KeyringEntry;
  #keyringKey: Buffer | undefined;
  #refusal: { readonly error: KeyringError; readonly at: number } | undefined;
  #usesPlainText = false;

  constructor(keyFile: () => string, openEntry: () => KeyringEntry = openSystemEntry) {
    this.#keyFile = keyFile;
    this.#openEntry = openEntry;
  }

  isAvailable(): boolean {
    return this.#findProblem() === undefined;
  }

  backendName(): string {
    const name = BACKEND_NAMES[process.platform];
    if (name) return name;
    // A keyring that its user left locked is still there, and no reason to do without one.
    const problem = this.#findProblem();
    return problem === undefined || isLocked(problem) ? "secret_service" : "basic_text";
  }

  usePlainText(on: boolean): void {
    this.#usesPlainText = on;
  }

  encrypt(text: string): Uint8Array {
    const source = this.#usesPlainText ? KeySource.FILE : KeySource.KEYRING;
    const head = Buffer.from([source]);
    const nonce = randomBytes(NONCE_BYTES);
    const cipher = createCipheriv(CIPHER, this.#keyOf(source), nonce).setAAD(head);
    const body = Buffer.concat([cipher.update(text, "utf8"), cipher.final()]);
    return Buffer.concat([head, nonce, cipher.getAuthTag(), body]);
  }

  decrypt(bytes: Uint8Array): string {
    const data = Buffer.from(bytes);
    const head = data.subarray(0, 1);
    const nonce = data.subarray(1, 1 + NONCE_BYTES);
    const tag = data.subarray(1 + NONCE_BYTES, 1 + NONCE_BYTES + TAG_BYTES);
    const body = data.subarray(1 + NONCE_BYTES + TAG_BYTES);
    if (tag.length < TAG_BYTES) throw new Error("These bytes are too few to be encrypted text.");
    const decipher = createDecipheriv(CIPHER, this.#keyOf(data[0]), nonce, { authTagLength: TAG_BYTES });
    decipher.setAAD(head).setAuthTag(tag);
    return Buffer.concat([decipher.update(body), decipher.final()]).toString("utf8");
  }

  #keyOf(source: number | undefined): Buffer {
    if (source === KeySource.KEYRING) return this.#keyOfKeyring();
    if (source !== KeySource.FILE) throw new Error("These bytes were not encrypted here.");
    // With a keyring at hand, what was stored before it came stays readable without asking.
    if (!this.#usesPlainText && !this.isAvailable()) {
      throw new Error("The key beside the data needs the user's consent.");
    }
    return this.#keyOfFile();
  }

  #keyOfKeyring(): Buffer {
    if (this.#keyringKey) return this.#keyringKey;
    const entry = this.#openEntry();
    if (!entry.getSecret()) entry.setSecret(randomBytes(KEY_BYTES));
    // What the keyring gives back is what a later start will get.
    const key = Buffer.from(entry.getSecret() ?? []);
    if (key.length !== KEY_BYTES) throw new Error("The system's keyring holds no usable key.");
    this.#keyringKey = key;
    return key;
  }

  #keyOfFile(): Buffer {
    const file = this.#keyFile();
    if (!existsSync(file)) {
      mkdirSync(dirname(file), { recursive: true, mode: 0o700 });
      writeFileSync(`${file}.new`, randomBytes(KEY_BYTES), { mode: 0o600, flush: true });
      renameSync(`${file}.new`, file);
    }
    return readFileSync(file);
  }

  #findProblem(): KeyringError | undefined {
    if (this.#refusal && performance.now() - this.#refusal.at < REFUSAL_HOLDS_MS) return this.#refusal.error;
    try {
      this.#keyOfKeyring();
      return undefined;
    } catch (caught) {
      const error = caught as KeyringError;
      this.#refusal = isLocked(error) ? { error, at: performance.now() } : undefined;
      return error;
    }
  }
}

const isLocked = ({ code }: KeyringError): boolean => code === "NoStorageAccess";

function openSystemEntry(): KeyringEntry {
  const { Entry } = createRequire(import.meta.url)("@napi-rs/keyring") as typeof import("@napi-rs/keyring");
  // The other store of Linux forgets everything when the machine restarts.
  return new Entry("Kestrune", "secure-storage", { linux: { store: "secret-service" } });
}
