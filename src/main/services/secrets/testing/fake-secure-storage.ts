import type { ShellSecureStorage } from "../../../../shell/api/shell.ts";

/** A desktop's secure storage for tests. It counts how often it is reached, since any time may show a prompt. */
export class FakeSecureStorage implements ShellSecureStorage {
  reached = 0;
  /** Until it is opened, the system asks the user for a password first. */
  isLocked = false;
  /** What the user answers when asked. */
  unlock: () => Promise<boolean> = async () => true;
  readonly #backend: string;
  #usesPlainText = false;

  constructor(backend: "secret_service" | "basic_text" = "secret_service") {
    this.#backend = backend;
  }

  async open(): Promise<void> {
    this.reached += 1;
    if (this.isLocked && (await this.unlock())) this.isLocked = false;
  }

  async opensSilently(): Promise<boolean> {
    return !this.isLocked && this.#backend !== "basic_text";
  }

  isAvailable(): boolean {
    this.reached += 1;
    return !this.isLocked && this.#backend !== "basic_text";
  }

  backendName(): string {
    this.reached += 1;
    return this.#backend;
  }

  usePlainText(on: boolean): void {
    this.#usesPlainText = on;
  }

  hasPlainTextKey(): boolean {
    return false;
  }

  needsPlainTextKey(): boolean {
    return false;
  }

  deletePlainTextKey(): void {}

  encrypt(text: string): Uint8Array {
    this.#requireKey();
    return Buffer.from(`sealed ${text}`).reverse();
  }

  decrypt(bytes: Uint8Array): string {
    this.#requireKey();
    const text = Buffer.from(bytes).reverse().toString();
    if (!text.startsWith("sealed ")) throw new Error(`Not encrypted here: ${text}`);
    return text.slice("sealed ".length);
  }

  #requireKey(): void {
    this.reached += 1;
    if (this.#backend === "basic_text" && !this.#usesPlainText) throw new Error("There is no key");
  }
}
