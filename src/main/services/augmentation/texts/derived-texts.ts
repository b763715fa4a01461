/*
 * Joins the text actions with the engines that write, the consents that allow sending and the
 * vault that is read. A call goes through `handleActionInvocation`, which settles engine and
 * permission before the runtime gets the work; `derive` does the writing for the runtime's
 * request. Before that, `describeEgress` draws up what somebody is asked to approve. Engines and
 * consent handlers share one consents object. Cards and notes get their figures from `#measure`,
 * which leaves out what the given reader may not see.
 */
import type { ApprovalText } from "../../../../../shared/actions/approval-payload.ts";
import type {
  EgressConsents,
  KeptTexts,
  KeptTextsRequest,
  TextJobs,
  TextPlan,
  TextPlanRequest,
} from "../../../../../shared/augmentation/entry-texts.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { ActionInvocationContext } from "../../action-registry/action-definition.ts";
import { ImpossibleCallError } from "../../action-registry/impossible-call-error.ts";
import type { CutFact } from "../../action-registry/summarize-input.ts";
import type { ActionWorkHandlerRequest } from "../../action-registry/work/action-work-descriptor.ts";
import type { ActionWorkRuntime } from "../../action-registry/work/action-work-runtime.ts";
import { UTILITY_TASKS } from "../../local-models/utility/utility-tasks.ts";
import { type ReadingScope, readingScopeOf } from "../../reading-scope/reading-scope.ts";
import { findHiddenBlocks } from "../../reading-scope/visible-blocks.ts";
import {
  type AugmentationDescriptor,
  type AugmentInput,
  type AugmentOutput,
  AugmentOutputSchema,
  COVERS_BEGINNING,
  findAugmentationDescriptor,
  REMOTE_SUMMARIZE_DURABLE_WORK_ID,
  SUMMARIZE_ACTION_ID,
  toDescriptorId,
} from "./augment-actions.ts";
import { deriveTexts, PARTIAL_TRANSLATION } from "./derive-texts.ts";
import { applyEgressConsentMutation, readEgressConsent } from "./egress/answer-consent-requests.ts";
import { AugmentationConsents } from "./egress/augmentation-consents.ts";
import { buildEgressApprovalPayload } from "./egress/build-egress-approval-payload.ts";
import type {
  EgressConsentRequest,
  EgressConsentResult,
  EgressConsentState,
} from "./egress/consent-requests.ts";
import { explainMissingConsent } from "./engines/remote-text-engine.ts";
import { CANCELLED } from "./engines/text-engine.ts";
import { TextEngines } from "./engines/text-engines.ts";
import { leaveOutUnread, measureTexts, sumUpReading, type TextMeasure } from "./measure-texts.ts";
import { planTexts } from "./plan-texts.ts";
import type { PromoteInput, PromoteOutput } from "./promote-records.ts";
import { preparePromotion, promoteText } from "./promote-text.ts";
import { listTextJobs, readKeptTexts } from "./text-jobs.ts";
import type { TextServices } from "./text-services.ts";

/** Summaries, translations and the like of the user's blocks, and what of them may be sent to whom. */
export class DerivedTexts {
  readonly #services: TextServices;
  readonly #consents: AugmentationConsents;
  readonly #engines: TextEngines;

  constructor(services: TextServices) {
    this.#services = services;
    // One instance serves the engines and the consent handlers below, so that both go by the same
    // grants and withdrawals.
    this.#consents = new AugmentationConsents(services.getConfigFolder, services.logger);
    this.#engines = new TextEngines(services, this.#consents);
  }

  /** Has the work of an action done, at once or in the background. */
  async handleActionInvocation(
    input: AugmentInput,
    context: ActionInvocationContext,
    actionId: string,
    runtime: Pick<ActionWorkRuntime, "execute">,
  ): Promise<AugmentOutput> {
    const descriptorId = toDescriptorId(actionId);
    // Decided once for the permission, the choice of work and the log. A local engine, chosen or
    // fallen back to, gets past the check below without consent.
    const engine = await this.#engines.decide(descriptorId);
    // Has to fall back to the same word as `#identify`, or a consent given without an active vault
    // would be looked up under another name.
    const vaultId = context.ctx.environment.activeVaultId ?? "unknown";
    const destination = { actionId: descriptorId, vaultId };
    // Where a lasting consent holds, the work goes by that alone: whoever withdraws it ends the work, too.
    const hasConsent = await this.#engines.isAllowed(engine, destination);
    const approvedCard = hasConsent ? undefined : context.approvedCard;
    // The card is tried only where no lasting consent holds. One approved for another provider
    // doesn't count, so a model changed during the question ends in the refusal below.
    const isAllowed = hasConsent || (await this.#engines.isAllowed(engine, destination, approvedCard));
    // Work in the background would be refused where nobody looks.
    if (engine.kind === "remote" && !isAllowed) throw new ImpossibleCallError(explainMissingConsent(engine));
    const isRemoteSummary = actionId === SUMMARIZE_ACTION_ID && engine.kind === "remote";
    // Remote summaries have a work ID of their own, under which they run as a job in the
    // background. A local summary is answered at once under the action's ID, and other actions
    // keep theirs with either engine.
    const workActionId = isRemoteSummary ? REMOTE_SUMMARIZE_DURABLE_WORK_ID : actionId;
    this.#services.logger.info("Augmentation action invoked through action work runtime", {
      ...input,
      actionId,
      workActionId,
      engine: engine.kind,
      ...(engine.kind === "local" && engine.fellBackToLocal && { reason: engine.reason }),
    });
    // Work in the background would no longer hear of it.
    if (context.abortSignal?.aborted) throw new Error(CANCELLED);
    // `approvedCard` has to come after the spread: where a lasting consent holds, its `undefined`
    // removes the card from the context. Otherwise the work could go on with the approval after
    // the consent is withdrawn.
    const { value, job } = await runtime.execute(workActionId, input, { ...context, approvedCard });
    const reader = readingScopeOf(context, vaultId);
    const note = isRemoteSummary ? await this.#noteBeginnings(input.blockIds, vaultId, reader) : undefined;
    // Throws if the work returned something of another shape. Without a job or note, the answer
    // has no such key at all.
    return { ...AugmentOutputSchema.parse(value), ...(job && { jobId: job.jobId }), ...(note && { note }) };
  }

  derive(
    request: ActionWorkHandlerRequest,
    descriptor: AugmentationDescriptor,
    isDurable: boolean,
  ): Promise<AugmentOutput> {
    return deriveTexts(request, descriptor, isDurable, { services: this.#services, engines: this.#engines });
  }

  /** Refuses what can't be kept, before anybody is asked. */
  async checkPromotion(input: PromoteInput, invocation: ActionInvocationContext): Promise<void> {
    await preparePromotion(input, invocation, this.#services);
  }

  promote(input: PromoteInput, invocation: ActionInvocationContext): Promise<PromoteOutput> {
    return promoteText(input, invocation, this.#services);
  }

  /** What is to be read, and who gets it. */
  async describeEgress(
    input: AugmentInput,
    actionId: string,
    vaultId: string | undefined,
    reader?: ReadingScope,
  ): Promise<ApprovalText> {
    const engine = await this.#engines.decide(actionId);
    const found = await this.#measure(input.blockIds, vaultId, reader);
    // Also reached where the vault can't be opened, since `#measure` then finds nothing.
    if (found.size === 0) throw new ImpossibleCallError("None of these blocks was found");
    const descriptor = findAugmentationDescriptor(actionId)!;
    // Drops what this action wouldn't read before anything is counted, so that number, titles and
    // token estimate describe the same entries. If none is left, they were found but can't be
    // translated whole, and the error differs.
    const measures = leaveOutUnread(descriptor, found);
    if (measures.size === 0) throw new ImpossibleCallError(PARTIAL_TRANSLATION);
    const texts = [...measures.values()];
    const blockIds = [...measures.keys()];
    const card = await buildEgressApprovalPayload(descriptor, blockIds, {
      // Passes on the decision from above instead of making a new one, so that the card can't name
      // another engine if the settings change meanwhile.
      resolveEngineDecision: async () => engine,
      estimateInputTokens: async () => sumUpReading(descriptor, texts).tokens,
    });
    // Only their number is stored with the card, which outlives them.
    const readWhole = () => texts.map(({ title }) => title).join("\n");
    const entries: CutFact = { label: "Entries", value: String(blockIds.length), isCut: true, readWhole };
    // The entries come last, so they replace an `inputSummary` that the card may already have.
    return { ...card, inputSummary: [entries] };
  }

  /** For people, before they have anything written. */
  plan(request: TextPlanRequest): Promise<TextPlan> {
    return planTexts(request, this.#services, this.#engines);
  }

  readKept(request: KeptTextsRequest): Promise<KeptTexts> {
    return readKeptTexts(request, this.#services);
  }

  listJobs(): Promise<TextJobs> {
    return listTextJobs(this.#services);
  }

  /** Of summaries that are written in the background, nothing else is answered. */
  async #noteBeginnings(
    blockIds: readonly number[],
    vaultId: string,
    reader: ReadingScope,
  ): Promise<string | undefined> {
    const measures = [...(await this.#measure(blockIds, vaultId, reader))];
    // Filters and maps in one step: a text over the limit gives its number, another one an empty
    // list that vanishes. With a limit of 12,000, a length of 18,000 is named and one of exactly
    // 12,000 isn't.
    const longIds = measures.flatMap(([id, { length }]) =>
      length > UTILITY_TASKS.summarize.maxInputChars ? id : [],
    );
    if (longIds.length === 0) return undefined;
    // Counts the entries that could be read, not those asked for. If two of three are hidden or
    // missing, one remains, and the plain sentence gives no number away.
    return measures.length === 1
      ? COVERS_BEGINNING
      : `Of these entries, only the beginning is covered: ${longIds.join(", ")}.`;
  }

  /** None where they can't be read. */
  async #measure(
    blockIds: readonly number[],
    vaultId: string | undefined,
    reader?: ReadingScope,
  ): Promise<ReadonlyMap<number, TextMeasure>> {
    if (!vaultId) return new Map();
    // A failure is logged and becomes an empty result. For `#noteBeginnings` that means no note,
    // so work already handed over isn't reported as failed; for `describeEgress` it means a
    // refusal.
    try {
      const connect = await this.#services.openVault(vaultId);
      // Without a reader, nothing is hidden. With one, hidden blocks are dropped before measuring,
      // so that neither their length nor their title gets out.
      const hidden = reader ? findHiddenBlocks(connect().raw, reader, blockIds) : new Set<number>();
      const visible = blockIds.filter((id) => !hidden.has(id));
      return await measureTexts(connect, visible);
    } catch (error) {
      const details = { error: messageOf(error) };
      this.#services.logger.debug("Failed to size augmentation input for cost estimate", details);
      return new Map();
    }
  }

  handleEgressConsentMutation(
    request: EgressConsentRequest,
    mode: "grant" | "revoke",
  ): Promise<EgressConsentResult> {
    return applyEgressConsentMutation(this.#identify(request), mode, this.#consentParts);
  }

  handleGetEgressConsent(request: EgressConsentRequest): Promise<EgressConsentState> {
    return readEgressConsent(this.#identify(request), this.#consentParts);
  }

  readConsentsAnew(): void {
    this.#consents.readAnew();
  }

  async listConsents(): Promise<EgressConsents> {
    // The empty request names no vault, so the list is that of the active one.
    const { userId, vaultId } = this.#identify({});
    return { consents: await this.#consents.list(userId, vaultId) };
  }

  get #consentParts() {
    return { consents: this.#consents, logger: this.#services.logger };
  }

  /**
   * Completes a request with the user and the vault: the one named, else the active one. Throws
   * without a user, since a consent has to belong to somebody. The type parameter keeps the
   * request's other fields for the callers that pass them.
   */
  #identify<Request extends Partial<EgressConsentRequest>>({ vaultId, ...request }: Request) {
    const userId = this.#services.getUserId();
    if (!userId) throw new Error("Nobody is there who could agree to that");
    return { ...request, userId, vaultId: vaultId ?? this.#services.getActiveVaultId() ?? "unknown" };
  }
}
