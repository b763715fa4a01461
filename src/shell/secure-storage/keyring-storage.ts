import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";
import { existsSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { createRequire } from "node:module";
import { dirname } from "node:path";
import type { ShellSecureStorage } from "../api/shell.ts";
import { isEntryUnlocked } from "./is-entry-unlocked.ts";
import { KEYRING_ENTRY } from "./keyring-entry.ts";

/** The one entry that we keep in the system's keyring. */
export interface KeyringEntry {
  getSecret(): Promise<ArrayLike<number> | null>;
  setSecret(secret: Uint8Array): Promise<void>;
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

/** Encrypts with one random key, which the system's keyring keeps. Only `open` asks for it: that may take the user's time. */
export class KeyringStorage implements ShellSecureStorage {
  readonly #keyFile: () => string;
  readonly #openEntry: () => KeyringEntry;
  #keyringKey: Buffer | undefined;
  #opening: Promise<void> | undefined;
  #problem: { readonly error: KeyringError; readonly at: number } | undefined;
  #usesPlainText = false;

  constructor(keyFile: () => string, openEntry: () => KeyringEntry = openSystemEntry) {
    this.#keyFile = keyFile;
    this.#openEntry = openEntry;
  }

  async open(): Promise<void> {
    if (this.#keyringKey || this.#wasJustRefused()) return;
    this.#opening ??= this.#fetchKey().finally(() => {
      this.#opening = undefined;
    });
    await this.#opening;
  }

  async opensSilently(): Promise<boolean> {
    return this.#keyringKey !== undefined || (process.platform === "linux" && isEntryUnlocked());
  }

  isAvailable(): boolean {
    return this.#keyringKey !== undefined;
  }

  backendName(): string {
    const name = BACKEND_NAMES[process.platform];
    if (name) return name;
    // A keyring that its user left locked is still there, and no reason to do without one.
    return !this.#problem || isLocked(this.#problem.error) ? "secret_service" : "basic_text";
  }

  usePlainText(on: boolean): void {
    this.#usesPlainText = on;
  }

  hasPlainTextKey(): boolean {
    return existsSync(this.#keyFile());
  }

  needsPlainTextKey(bytes: Uint8Array): boolean {
    return bytes[0] === KeySource.FILE;
  }

  deletePlainTextKey(): void {
    rmSync(this.#keyFile(), { force: true });
  }

  encrypt(text: string): Uint8Array {
    const source = this.#usesPlainText && !this.isAvailable() ? KeySource.FILE : KeySource.KEYRING;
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
    if (!this.#keyringKey) throw new Error("The key has not been fetched from the system's keyring.");
    return this.#keyringKey;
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

  async #fetchKey(): Promise<void> {
    process.once("exit", endDespiteQuestion);
    try {
      this.#keyringKey = await readOrCreateKey(this.#openEntry());
      this.#problem = undefined;
    } catch (error) {
      this.#problem = { error: error as KeyringError, at: performance.now() };
    } finally {
      process.off("exit", endDespiteQuestion);
    }
  }

  #wasJustRefused(): boolean {
    const { error, at } = this.#problem ?? {};
    return error !== undefined && isLocked(error) && performance.now() - at! < REFUSAL_HOLDS_MS;
  }
}

async function readOrCreateKey(entry: KeyringEntry): Promise<Buffer> {
  if (!(await entry.getSecret())) await entry.setSecret(randomBytes(KEY_BYTES));
  // What the keyring gives back is what a later start will get.
  const key = Buffer.from((await entry.getSecret()) ?? []);
  if (key.length !== KEY_BYTES) throw new Error("The system's keyring holds no usable key.");
  return key;
}

/**
 * The runtime would only end when its user has answered the keyring's question. So another program takes its place, and ends
 * as it was about to. On Windows nobody is asked.
 */
function endDespiteQuestion(exitCode: number): void {
  if (process.platform !== "win32") process.execve?.("/bin/sh", ["sh", "-c", `exit ${exitCode}`], {});
}

const isLocked = ({ code }: KeyringError): boolean => code === "NoStorageAccess";

function openSystemEntry(): KeyringEntry {
  const { AsyncEntry } = createRequire(import.meta.url)(
    "@napi-rs/keyring",
  ) as typeof import("@napi-rs/keyring");
  const { service, username } = KEYRING_ENTRY;
  // The other store of Linux forgets everything when the machine restarts.
  return new AsyncEntry(service, username, { linux: { store: "secret-service" } });
}
