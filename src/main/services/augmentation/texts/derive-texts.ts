import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { writeWithoutStalling } from "../../../database/write-without-stalling.ts";
import { actsForAnAgent } from "../../action-registry/gates/acts-for-an-agent.ts";
import type { ActionWorkHandlerRequest } from "../../action-registry/work/action-work-descriptor.ts";
import { UTILITY_TASKS } from "../../local-models/utility/utility-tasks.ts";
import { findHiddenDatastores, toReadingScope } from "../../vault-query/visible-datastores.ts";
import {
  type AugmentationDescriptor,
  type AugmentedBlockResult,
  AugmentInputSchema,
  type AugmentOutput,
} from "./augment-actions.ts";
import type { EngineDecision } from "./engine-choice.ts";
import { CANCELLED, refuse, type TextEngine, type TextOutcome } from "./engines/text-engine.ts";
import type { TextEngines } from "./engines/text-engines.ts";
import {
  applyBlockHydrationPolicy,
  type HydratedBlocks,
  type SelectedBlock,
} from "./hydration/apply-block-hydration-policy.ts";
import { buildContextProvenance } from "./hydration/context-provenance.ts";
import { loadBlocksForHydration } from "./hydration/load-blocks-for-hydration.ts";
import { readWholeText } from "./hydration/read-whole-text.ts";
import { resolveHydrationScopeAuthority } from "./hydration/resolve-hydration-scope-authority.ts";
import type { TextServices } from "./text-services.ts";
import { type DerivedBlockRecord, writeAugmentationBlocks } from "./write-augmentation-blocks.ts";

interface Run {
  readonly request: ActionWorkHandlerRequest;
  readonly descriptor: AugmentationDescriptor;
  readonly vaultId: string;
  readonly engine: EngineDecision;
  /** Whether the texts are kept in the vault. */
  readonly persists: boolean;
}

interface BlockOutcome {
  readonly block: SelectedBlock;
  readonly outcome: TextOutcome;
}

const MOST_REASONS = 3;
const KEPT_FROM_AI =
  "Its source is kept away from AI: its text goes to no service, and nothing derived from it is kept";
const NO_ENGINE = "Nothing is installed that can read text in pictures or transcribe recordings";
const PARTIAL_TRANSLATION =
  "Only a part of this block could be read; translate it by itself, or its parts one by one";

/** Derives a text from each of the chosen blocks, and keeps it or hands it back. */
export async function deriveTexts(
  request: ActionWorkHandlerRequest,
  descriptor: AugmentationDescriptor,
  isDurable: boolean,
  { services, engines }: { readonly services: TextServices; readonly engines: TextEngines },
): Promise<AugmentOutput> {
  const { actionContext, job } = request;
  const { blockIds, options } = AugmentInputSchema.parse(request.input);
  // The user may have opened another vault since the work was asked for.
  const vaultId = job?.vaultId ?? actionContext.ctx.environment.activeVaultId;
  if (!vaultId) throw new Error("Active vault database is unavailable for augmentation resolution");
  const connect = await services.openVault(vaultId);
  const persists = isDurable || options?.persistDerived === true;
  const engine = await engines.decide(descriptor.actionId);
  const run = { request, descriptor, vaultId, engine, persists };
  const textEngine = engines.open(engine, { actionId: descriptor.actionId, vaultId }, actionContext);
  const hydrated = hydrate(run, blockIds, connect());
  const outcomes = await writeTexts(run, hydrated.selected, textEngine);

  const results = new Map<number, AugmentedBlockResult>();
  for (const skipped of hydrated.skipped) results.set(skipped.sourceBlockId, skipped);
  for (const { block, outcome } of outcomes) {
    results.set(block.id, toReturnedResult(block.id, outcome));
  }
  const records = persists ? toDerivedBlockRecords(run, hydrated, outcomes) : [];
  if (records.length > 0) {
    // The vault may have been deleted meanwhile, and would come back as an empty one.
    const reconnect = await services.openVault(vaultId);
    const kept = await writeWithoutStalling(reconnect, (vault) => writeAugmentationBlocks(vault, records));
    for (const result of kept) results.set(result.sourceBlockId, result);
    services.publishBlocksInvalidation(vaultId);
  }
  const augmentedBlocks = blockIds.map((id) => results.get(id)!);
  if (job) failWithoutAnyText(augmentedBlocks);
  return { augmentedBlocks };
}

/** Nobody waits for the results of work in the background: what others see of it is how it has ended. */
function failWithoutAnyText(results: readonly AugmentedBlockResult[]): void {
  const reasons = results.flatMap(({ reason }) => reason ?? []);
  if (reasons.length === 0 || reasons.length < results.length) return;
  throw new Error([...new Set(reasons)].slice(0, MOST_REASONS).join("; "));
}

function hydrate(run: Run, blockIds: readonly number[], vault: QueryConnection): HydratedBlocks {
  const { request, descriptor, vaultId, engine, persists } = run;
  const { ctx, surface } = request.actionContext;
  const isAgent = actsForAnAgent(ctx.type, surface);
  // Agents read what is kept, whatever it was derived from.
  const isForAi = isAgent || persists || engine.kind === "remote";
  const scope = toReadingScope(isForAi, ctx.capabilities.data.datastoreScope, vaultId);
  return applyBlockHydrationPolicy({
    ...resolveHydrationScopeAuthority(request, vaultId),
    ...{ actionId: descriptor.actionId, blockIds, vaultId },
    hiddenDatastoreIds: findHiddenDatastores(vault.raw, scope),
    ...(!isAgent && { hiddenReason: KEPT_FROM_AI }),
    ...(descriptor.task === "summarize" && {
      perBlockContentCharBudget: UTILITY_TASKS.summarize.maxInputChars,
    }),
    loadBlocks: (ids) => loadBlocksForHydration(vault, ids),
    ...(descriptor.task && { readText: (block) => readWholeText(vault, block) }),
  });
}

/** One after the other, each once. What was written before a cancellation is not thrown away. */
async function writeTexts(
  { request: { signal, reportProgress }, descriptor }: Run,
  selected: readonly SelectedBlock[],
  engine: TextEngine,
): Promise<BlockOutcome[]> {
  const blocks = [...new Map(selected.toReversed().map((block) => [block.id, block])).values()].reverse();
  const outcomes: BlockOutcome[] = [];
  for (const block of blocks) {
    const outcome = signal.aborted ? refuse(CANCELLED) : await writeText(descriptor, block, engine, signal);
    outcomes.push({ block, outcome });
    reportProgress({ completed: outcomes.length, total: blocks.length });
  }
  return outcomes;
}

async function writeText(
  { actionId, task }: AugmentationDescriptor,
  { id, content: text, isTrimmed, resourceUri }: SelectedBlock,
  engine: TextEngine,
  signal: AbortSignal,
): Promise<TextOutcome> {
  if (!task) {
    const missing = `Block ${id} requires a resource for action ${actionId} but resourceUri or resourcePath is missing`;
    return refuse(resourceUri ? NO_ENGINE : missing);
  }
  if (task === "translate" && isTrimmed) return refuse(PARTIAL_TRANSLATION);
  return engine.write({ task, text, signal });
}

function toReturnedResult(sourceBlockId: number, outcome: TextOutcome): AugmentedBlockResult {
  const result = { sourceBlockId, augmentationBlockId: 0 };
  return outcome.ok
    ? { ...result, status: "created", outputText: outcome.text }
    : { ...result, status: "failed", reason: outcome.reason };
}

function toDerivedBlockRecords(
  { request, descriptor, engine }: Run,
  { receipt }: HydratedBlocks,
  outcomes: readonly BlockOutcome[],
): DerivedBlockRecord[] {
  const { actionId, entitySubtype } = descriptor;
  const entityVariant = engine.kind === "remote" ? engine.entityVariant : descriptor.entityVariant;
  const provenance = buildContextProvenance({ ...request, actionId }, receipt);
  const origin = { action_id: actionId, produced_at: new Date().toISOString() };
  return outcomes.flatMap(({ block: source, outcome }) => {
    if (!outcome.ok) return [];
    const { text: content, serviceMetadata } = outcome;
    return {
      ...{ source, content, entitySubtype, entityVariant },
      augmentationMetadata: {
        ...{ source_block_id: source.id, source_uid: source.sourceUid },
        ...origin,
        ...provenance,
      },
      entityProperties: { ...origin, model: entityVariant, ...serviceMetadata, ...provenance },
    };
  });
}
