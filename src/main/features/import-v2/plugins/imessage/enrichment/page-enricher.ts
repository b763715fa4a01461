import { join } from "node:path";
import { fileURLToPath } from "node:url";
import type { PluginContext } from "../../../framework/plugin-context.ts";
import type { ChatMessage } from "../messages-rows.ts";
import type { JoinedAttachment } from "../source/messages-database.ts";
import { readFirstText } from "./archived-text.ts";
import {
  createEnrichmentStats,
  type EnrichmentPhase,
  enrichAllData,
  type IMessageEnrichment,
} from "./enrich-all-data.ts";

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

/** Where each phase begins and ends, in per cent. */
const PHASES: Readonly<Record<EnrichmentPhase, readonly [from: number, to: number]>> = {
  "parsing-attributed-body": [0, 30],
  "parsing-nskeyedarchiver": [30, 60],
  "enriching-messages": [60, 80],
  "enriching-attachments": [80, 100],
  "parsing-summary-info": [100, 100],
  "enrichment-complete": [100, 100],
};

export type EnrichedMessages = ReadonlyMap<string, IMessageEnrichment>;

/** Decodes what one page of rows holds after the other, while the page before is still written. */
export class PageEnricher {
  readonly stats = createEnrichmentStats();
  readonly #options;
  readonly #emitProgress: PluginContext["emitProgress"];
  #turn: Promise<unknown> = Promise.resolve();

  constructor(exchangeFolder: string, { emitProgress }: Pick<PluginContext, "emitProgress">) {
    this.#emitProgress = emitProgress;
    this.#options = {
      ...resolveHelperPaths(),
      exchangeFolder,
      attributedBodyChunkSize: MESSAGES_AT_ONCE,
      nskeyedarchiverChunkSize: MESSAGES_AT_ONCE,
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
    // All later pages are decoded while others are written, and then that is what counts.
    const isFirst = this.stats.messagesProcessed === 0;
    const { enrichedMessages, stats } = await enrichAllData(messages, attachments, {
      ...this.#options,
      ...(isFirst && { onProgress: (phase, done, total) => this.#report(phase, done, total) }),
    });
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

  #report(phase: EnrichmentPhase, done: number, total: number): void {
    const [from, to] = PHASES[phase];
    this.#emitProgress(from + (total > 0 ? done / total : 0) * (to - from), `Enrichment: ${phase}`);
  }
}
