/*
 * Writes the texts of one derivation into the vault one by one and records on its job which are
 * there. Each call of keep tests the source and writes in one callback, adds the result to the
 * shared list, notes that list on the job and then publishes the invalidation. The list is never
 * emptied, so each derivation needs a keeper of its own.
 */
import { writeWithoutStalling } from "../../../database/write-without-stalling.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { ActionWorkHandlerRequest } from "../../action-registry/work/action-work-descriptor.ts";
import type { AugmentationDescriptor, AugmentedBlockResult } from "./augment-actions.ts";
import type { EngineDecision } from "./engine-choice.ts";
import type { TextOutcome } from "./engines/text-engine.ts";
import { buildContextProvenance } from "./hydration/context-provenance.ts";
import type { HydrationReceipt } from "./hydration/hydration-receipt.ts";
import type { SourceBlock } from "./hydration/load-blocks-for-hydration.ts";
import { isSourceClosed } from "./is-source-closed.ts";
import { noteKeptTexts } from "./text-jobs.ts";
import type { TextServices } from "./text-services.ts";
import { type DerivedBlockRecord, writeAugmentationBlocks } from "./write-augmentation-blocks.ts";

export const KEPT_FROM_AI =
  "Its source is kept away from AI: its text goes to no service, and nothing derived from it is kept";

type WrittenText = Extract<TextOutcome, { readonly ok: true }>;

interface Derivation {
  readonly request: ActionWorkHandlerRequest;
  readonly descriptor: AugmentationDescriptor;
  readonly vaultId: string;
  readonly engine: EngineDecision;
  readonly receipt: HydrationReceipt;
}

/** Writes each text into the vault as soon as it is there: what has cost time or money outlives a quit and a kill. */
export class TextKeeper {
  readonly #derivation: Derivation;
  readonly #services: TextServices;
  readonly #kept: AugmentedBlockResult[] = [];

  constructor(derivation: Derivation, services: TextServices) {
    this.#derivation = derivation;
    this.#services = services;
  }

  async keep(source: SourceBlock, text: WrittenText): Promise<AugmentedBlockResult> {
    const { openVault, publishBlocksInvalidation } = this.#services;
    const { vaultId } = this.#derivation;
    const record = describe(source, text, this.#derivation);
    // The vault may have been deleted meanwhile, and would come back as an empty one.
    const connect = await openVault(vaultId);
    // The source may have been closed while its text was being made, so it is tested again right
    // before the write. An empty list then leaves the result undefined.
    const [result] = await writeWithoutStalling(connect, (vault) =>
      isSourceClosed(vault, source) ? [] : writeAugmentationBlocks(vault, [record]),
    );
    if (!result) {
      // This result is returned but not added to the kept ones. The id 0 says that there is no
      // block, and the counts of a job rely on it.
      return { sourceBlockId: source.id, augmentationBlockId: 0, status: "skipped", reason: KEPT_FROM_AI };
    }
    this.#kept.push(result);
    await this.#note();
    publishBlocksInvalidation(vaultId);
    return result;
  }

  /** Before the next text begins: whatever ends the work then, it is known what was kept. */
  async #note(): Promise<void> {
    const { job } = this.#derivation.request;
    const jobs = this.#services.getJobs();
    // Work that runs without a job has nowhere to put the note.
    if (!job || !jobs) return;
    const { jobId } = job;
    // The text is in the vault by now, so a failed note is only logged; throwing would report a
    // kept text as failed.
    try {
      // Passes the whole list so far, not just the newest text.
      await noteKeptTexts(jobs, jobId, this.#kept);
    } catch (error) {
      const details = { jobId, error: messageOf(error) };
      this.#services.logger.warn("Which texts were kept could not be noted", details);
    }
  }
}

function describe(
  source: SourceBlock,
  { text: content, serviceMetadata }: WrittenText,
  { request, descriptor, engine, receipt }: Derivation,
): DerivedBlockRecord {
  const { actionId, entitySubtype } = descriptor;
  // A remote engine brings its own variant, which also becomes the model below; otherwise the
  // descriptor's is used.
  const entityVariant = engine.kind === "remote" ? engine.entityVariant : descriptor.entityVariant;
  // The descriptor's actionId replaces that of the request, so a summary made under the durable
  // remote id is still recorded as a plain summary.
  const provenance = buildContextProvenance({ ...request, actionId }, receipt);
  // Made once, so that metadata and properties carry the same time.
  const origin = { action_id: actionId, produced_at: new Date().toISOString() };
  // In the properties the service's metadata comes after the model, so a model named there wins.
  return {
    source,
    content,
    entitySubtype,
    entityVariant,
    augmentationMetadata: {
      source_block_id: source.id,
      source_uid: source.sourceUid,
      ...origin,
      ...provenance,
    },
    entityProperties: { ...origin, model: entityVariant, ...serviceMetadata, ...provenance },
  };
}
