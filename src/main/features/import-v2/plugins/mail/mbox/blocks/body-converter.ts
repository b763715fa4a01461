import { messageOf } from "../../../../../../libs/message-of.ts";
import type { PluginContext } from "../../../../framework/plugin-context.ts";
import type { EmailParser } from "../../email-parser/email-parser.ts";
import { preset } from "../../email-parser/presets.ts";
import type { ThreadedEmail } from "./threaded-email.ts";

const CONVERSION_FAILED = "[ HTML to MARKDOWN conversion FAILED ]";

export interface EmailBody {
  readonly text: string;
  /** Otherwise every character of the text counts. */
  readonly isMarkdown: boolean;
}

/** Makes the text of mails, and counts how often that went well. */
export class BodyConverter {
  markdownSuccesses = 0;
  markdownFailures = 0;
  readonly #parser: EmailParser = preset("mbox-archive");

  convertToMarkdown(email: ThreadedEmail, { logger }: Pick<PluginContext, "logger">): EmailBody {
    const plain = { text: email.textContent ?? "", isMarkdown: false };
    if (!email.htmlContent) {
      if (plain.text) this.markdownSuccesses += 1;
      return plain;
    }
    const { success, data, error } = this.#parser.processSync(email.htmlContent);
    const versions = data?.metadata.contentVersions;
    if (success && versions) return this.#choose(versions, plain);
    if (success) this.markdownFailures += 1;
    const { id: emailId, subject } = email;
    logger.warn("Email content conversion failed", { emailId, subject, error: messageOf(error) });
    return plain.text ? plain : { text: email.htmlContent, isMarkdown: false };
  }

  /** A mail of nothing but pictures has no text. */
  #choose({ markdown, plainText }: { markdown: string; plainText: string }, plain: EmailBody): EmailBody {
    if (markdown.trim()) {
      this.markdownSuccesses += 1;
      return { text: markdown, isMarkdown: true };
    }
    this.markdownFailures += 1;
    if (plainText.trim()) return { text: plainText, isMarkdown: false };
    return plain.text ? plain : { text: CONVERSION_FAILED, isMarkdown: false };
  }
}
