import { messageOf } from "../../../../../../libs/message-of.ts";
import type { PluginContext } from "../../../../framework/plugin-context.ts";
import { type ConvertedHtml, convertHtml } from "./convert-html.ts";
import { HtmlThreads } from "./html-threads.ts";
import type { ThreadedEmail } from "./threaded-email.ts";

const CONVERSION_FAILED = "[ HTML to MARKDOWN conversion FAILED ]";
/** Starting threads takes as long as converting some hundred mails. */
const MAILS_WORTH_THREADS = 1000;

export interface EmailBody {
  readonly text: string;
  /** Otherwise every character of the text counts. */
  readonly isMarkdown: boolean;
  /** For `FormattedText`, where the text leaves out formats. */
  readonly noted?: string;
}

/** Makes the text of mails, those of a large archive in threads, and counts how often that went well. */
export class BodyConverter {
  markdownSuccesses = 0;
  markdownFailures = 0;
  #threads: HtmlThreads | undefined;

  open(mailCount: number): void {
    if (mailCount >= MAILS_WORTH_THREADS && HtmlThreads.count > 0) this.#threads = new HtmlThreads();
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
      return this.#threads ? await this.#threads.convert(html) : convertHtml(html);
    } catch (error) {
      this.markdownFailures += 1;
      return { failure: messageOf(error) };
    }
  }

  /** A mail of nothing but pictures has no text. */
  #choose(
    { markdown, noted, isOfPictures }: NonNullable<ConvertedHtml["versions"]>,
    plain: EmailBody,
  ): EmailBody {
    if (markdown.trim() && !(isOfPictures && plain.text.trim())) {
      this.markdownSuccesses += 1;
      return { text: markdown, isMarkdown: true, ...(noted && { noted }) };
    }
    this.markdownFailures += 1;
    return plain.text.trim() ? plain : { text: CONVERSION_FAILED, isMarkdown: false };
  }
}
