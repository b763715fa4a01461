import { availableParallelism } from "node:os";
import { Piscina } from "piscina";
import { locateWorkerScript } from "../../../../../../core/workers/locate-worker-script.ts";
import { messageOf } from "../../../../../../libs/message-of.ts";
import type { PluginContext } from "../../../../framework/plugin-context.ts";
import { type ConvertedHtml, convertHtml } from "./convert-html.ts";
import type { ThreadedEmail } from "./threaded-email.ts";

const CONVERSION_FAILED = "[ HTML to MARKDOWN conversion FAILED ]";
/** Starting threads takes as long as converting some hundred mails. */
const MAILS_WORTH_THREADS = 1000;
const MAX_THREADS = 4;
const IDLE_TIMEOUT_MS = 30_000;

export interface EmailBody {
  readonly text: string;
  /** Otherwise every character of the text counts. */
  readonly isMarkdown: boolean;
}

/** Makes the text of mails, those of a large archive in threads, and counts how often that went well. */
export class BodyConverter {
  markdownSuccesses = 0;
  markdownFailures = 0;
  #threads: Piscina<string, ConvertedHtml> | undefined;

  open(mailCount: number): void {
    const maxThreads = Math.min(availableParallelism() - 1, MAX_THREADS);
    if (mailCount < MAILS_WORTH_THREADS || maxThreads < 1) return;
    const filename = locateWorkerScript("mail-body-worker.ts");
    this.#threads = new Piscina({ filename, minThreads: 0, maxThreads, idleTimeout: IDLE_TIMEOUT_MS });
    // The conversion that a thread fails with tells of it.
    this.#threads.on("error", () => {});
  }

  async close(): Promise<void> {
    await this.#threads?.close();
    this.#threads = undefined;
  }

  async convertToMarkdown(
    email: ThreadedEmail,
    { logger }: Pick<PluginContext, "logger">,
  ): Promise<EmailBody> {
    const plain = { text: email.textContent ?? "", isMarkdown: false };
    if (!email.htmlContent) {
      if (plain.text) this.markdownSuccesses += 1;
      return plain;
    }
    const { versions, failure } = await this.#convertHtml(email.htmlContent);
    if (versions) return this.#choose(versions, plain);
    const { id: emailId, subject } = email;
    logger.warn("Email content conversion failed", { emailId, subject, error: failure });
    return plain.text ? plain : { text: email.htmlContent, isMarkdown: false };
  }

  async #convertHtml(html: string): Promise<ConvertedHtml> {
    try {
      return this.#threads ? await this.#threads.run(html) : convertHtml(html);
    } catch (error) {
      this.markdownFailures += 1;
      return { failure: messageOf(error) };
    }
  }

  /** A mail of nothing but pictures has no text. */
  #choose({ markdown, plainText }: NonNullable<ConvertedHtml["versions"]>, plain: EmailBody): EmailBody {
    if (markdown.trim()) {
      this.markdownSuccesses += 1;
      return { text: markdown, isMarkdown: true };
    }
    this.markdownFailures += 1;
    if (plainText.trim()) return { text: plainText, isMarkdown: false };
    return plain.text ? plain : { text: CONVERSION_FAILED, isMarkdown: false };
  }
}
