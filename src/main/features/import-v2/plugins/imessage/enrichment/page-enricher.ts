import { join } from "node:path";
import { fileURLToPath } from "node:url";
import type { ChatMessage } from "../messages-rows.ts";
import type { JoinedAttachment } from "../source/messages-database.ts";
import { readFirstText } from "./archived-text.ts";
import { createEnrichmentStats, enrichAllData, type IMessageEnrichment } from "./enrich-all-data.ts";

/** A start of a program takes as long as decoding thousands of texts. */
export const MESSAGES_AT_ONCE = 20_000;

const OWN_PROGRAMS = fileURLToPath(new URL("../../../../../external", import.meta.url));

/** Both are scripts for the Node that runs us. */
export function resolveHelperPaths(): { readonly attributedBody: string; readonly nskeyedarchiver: string } {
  const folder = process.env.IMESSAGE_EXTERNAL_PATH || OWN_PROGRAMS;
  return {
    attributedBody: join(folder, "parse-imessage-attributed-body"),
    nskeyedarchiver: join(folder, "parse-nskeyedarchiver-data"),
  };
}

export type EnrichedMessages = ReadonlyMap<string, IMessageEnrichment>;

/** Decodes what one page of rows holds after the other, while the page before is still written. */
export class PageEnricher {
  readonly stats = createEnrichmentStats();
  readonly #options;
  #turn: Promise<unknown> = Promise.resolve();

  constructor(exchangeFolder: string) {
    this.#options = {
      ...{ ...resolveHelperPaths(), exchangeFolder },
      ...{ attributedBodyChunkSize: MESSAGES_AT_ONCE, nskeyedarchiverChunkSize: MESSAGES_AT_ONCE },
    };
  }

  /** Never fails. */
  enrich(
    messages: readonly ChatMessage[],
    attachments: readonly JoinedAttachment[] = [],
  ): Promise<EnrichedMessages> {
    const result = this.#turn.then(() => this.#enrichNow(messages, attachments));
    this.#turn = result;
    return result;
  }

  async #enrichNow(
    messages: readonly ChatMessage[],
    attachments: readonly JoinedAttachment[],
  ): Promise<EnrichedMessages> {
    const { enrichedMessages, stats } = await enrichAllData(messages, attachments, this.#options);
    const { errors, ...counts } = stats;
    for (const name of Object.keys(counts) as (keyof typeof counts)[]) this.stats[name] += counts[name];
    this.stats.errors.push(...errors);
    // An update must not lose texts because a program could not be started.
    for (const { guid, message_ROWID: rowid, attributedBody } of messages) {
      const enrichment = enrichedMessages.get(guid)!;
      if (!attributedBody || enrichment.attributedBody) continue;
      const plainText = readFirstText(attributedBody);
      if (plainText) enrichment.attributedBody = { rowid, plainText };
    }
    return enrichedMessages;
  }
}
