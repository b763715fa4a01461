import { mkdir, readFile, rename, rm, writeFile } from "node:fs/promises";
import { dirname } from "node:path";
import { z } from "zod";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { hasErrorCode } from "../../../libs/has-error-code.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { type ConsentReceipt, ConsentReceiptSchema } from "./consent-receipt.ts";
import type { ConsentPersistence } from "./external-runtime-consent-store.ts";

const ReceiptsSchema = z.array(ConsentReceiptSchema);

/** Keeps receipts in a JSON file. */
export class ConsentReceiptFilePersistence implements ConsentPersistence {
  readonly #path: string;
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.services.external-agent.consent-file-persistence");
  #isDamaged = false;

  constructor(path: string) {
    this.#path = path;
  }

  /** Of a file that can't be read, no consent holds. */
  async load(): Promise<ConsentReceipt[]> {
    try {
      const text = await readFile(this.#path, "utf8");
      return text.trim() ? ReceiptsSchema.parse(JSON.parse(text)) : [];
    } catch (error) {
      if (hasErrorCode(error, "ENOENT")) return [];
      this.#isDamaged = true;
      const details = { filePath: this.#path, error: messageOf(error) };
      this.#logger.warn("Failed to load external runtime consent receipts", details);
      return [];
    }
  }

  async save(receipts: readonly ConsentReceipt[]): Promise<void> {
    const text = `${JSON.stringify(receipts.map(inOrder), null, 2)}\n`;
    const temporaryPath = `${this.#path}.${process.pid}.${Date.now()}.tmp`;
    await mkdir(dirname(this.#path), { recursive: true });
    try {
      await writeFile(temporaryPath, text, { flush: true }).catch((cause) => {
        throw new Error(`Failed to write external runtime consent receipts: ${temporaryPath}`, { cause });
      });
      await this.#setDamagedFileAside();
      await rename(temporaryPath, this.#path);
    } finally {
      await rm(temporaryPath, { force: true }).catch(() => {});
    }
  }

  /** It may hold consents that somebody can still read out of it. */
  async #setDamagedFileAside(): Promise<void> {
    if (!this.#isDamaged) return;
    await rename(this.#path, `${this.#path}.damaged-${Date.now()}`).catch((error) => {
      if (!hasErrorCode(error, "ENOENT")) throw error;
    });
    this.#isDamaged = false;
  }
}

/** The schema's order, in which the file is easy to compare. */
const inOrder = (receipt: ConsentReceipt): ConsentReceipt => ConsentReceiptSchema.parse(receipt);
