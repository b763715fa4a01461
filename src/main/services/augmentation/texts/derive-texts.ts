import { shortenAddresses } from "../../../../../shared/reading/shorten-addresses.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { takeWithin } from "../../../libs/estimate-tokens.ts";
import { actsForAnAgent } from "../../action-registry/gates/acts-for-an-agent.ts";
import type { ActionWorkHandlerRequest } from "../../action-registry/work/action-work-descriptor.ts";
import { UTILITY_TASKS } from "../../local-models/utility/utility-tasks.ts";
import { readingScopeOf } from "../../reading-scope/reading-scope.ts";
import { findHiddenDatastores } from "../../reading-scope/visible-datastores.ts";
import {
  type AugmentationDescriptor,
  type AugmentedBlockResult,
  AugmentInputSchema,
  type AugmentOutput,
  COVERS_BEGINNING,
} from "./augment-actions.ts";
import type { EngineDecision } from "./engine-choice.ts";
import { LONGEST_SUMMARIZED_TOKENS } from "./engines/local-text-engine.ts";
import {
  CANCELLED,
  type EngineRefusal,
  type PaidWork,
  refuse,
  type TextEngine,
  type TextOutcome,
} from "./engines/text-engine.ts";
import type { TextEngines } from "./engines/text-engines.ts";
import { translateInPieces } from "./engines/translate-in-pieces.ts";
import {
  applyBlockHydrationPolicy,
  type HydratedBlocks,
  type SelectedBlock,
} from "./hydration/apply-block-hydration-policy.ts";
import { loadBlocksForHydration } from "./hydration/load-blocks-for-hydration.ts";
import { readWholeText, type WholeText } from "./hydration/read-whole-text.ts";
import { resolveHydrationScopeAuthority } from "./hydration/resolve-hydration-scope-authority.ts";
import { KEPT_FROM_AI, TextKeeper } from "./text-keeper.ts";
import type { TextServices } from "./text-services.ts";

interface Run {
  readonly request: ActionWorkHandlerRequest;
  readonly descriptor: AugmentationDescriptor;
  readonly vaultId: string;
  readonly engine: EngineDecision;
  /** Whether the texts are kept in the vault. */
  readonly persists: boolean;
}

const MOST_REASONS = 3;
const NO_ENGINE = "Nothing is installed that can read text in pictures or transcribe recordings";
export const PARTIAL_TRANSLATION =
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
  const results = new Map(hydrated.skipped.map((skipped) => [skipped.sourceBlockId, skipped]));
  for await (const result of writeTexts(run, hydrated, textEngine, services)) {
    results.set(result.sourceBlockId, result);
  }
  const augmentedBlocks = blockIds.map((id) => results.get(id)!);
  if (job) failWithoutAnyText(augmentedBlocks);
  return { augmentedBlocks };
}

/** One after the other, each once. What was written before a cancellation is not thrown away. */
async function* writeTexts(
  run: Run,
  { selected, receipt }: HydratedBlocks,
  engine: TextEngine,
  services: TextServices,
): AsyncGenerator<AugmentedBlockResult> {
  const { signal, reportProgress } = run.request;
  const blocks = [...new Map(selected.toReversed().map((block) => [block.id, block])).values()].reverse();
  const total = blocks.length;
  const keeper = run.persists && new TextKeeper({ ...run, receipt }, services);
  reportProgress({ completed: 0, total });
  const payment = await payForTranslations(run.descriptor, blocks, engine);
  try {
    for (const [index, block] of blocks.entries()) {
      const refusal = signal.aborted
        ? toReturnedResult(block.id, refuse(CANCELLED))
        : await findRefusal(run, block, services);
      if (refusal) yield refusal;
      else {
        const findObjection = async () => (await findRefusal(run, block, services))?.reason;
        const outcome = await writeText(run.descriptor, block, engine, { signal, findObjection, payment });
        const result =
          outcome.ok && keeper ? await keeper.keep(block, outcome) : toReturnedResult(block.id, outcome);
        const coversBeginning = outcome.ok && (block.isTrimmed || outcome.coversBeginning);
        yield coversBeginning && !result.reason ? { ...result, note: COVERS_BEGINNING } : result;
      }
      reportProgress({ completed: index + 1, total });
    }
  } finally {
    if (payment && "release" in payment) payment.release();
  }
}

/** People agree to one price for all that they have chosen. */
async function payForTranslations(
  { task }: AugmentationDescriptor,
  blocks: readonly SelectedBlock[],
  engine: TextEngine,
): Promise<Writing["payment"]> {
  if (task !== "translate") return undefined;
  return engine.payFor?.(blocks.flatMap(({ content, isTrimmed }) => (isTrimmed ? [] : content)));
}

/** The texts before it may have taken hours: its source can be closed or deleted by now. */
async function findRefusal(
  run: Run,
  { id }: SelectedBlock,
  { openVault }: TextServices,
): Promise<AugmentedBlockResult | undefined> {
  const connect = await openVault(run.vaultId);
  return hydrate(run, [id], connect()).skipped[0];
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
  const reader = { ...readingScopeOf(request.actionContext, vaultId), isForAi };
  return applyBlockHydrationPolicy({
    ...resolveHydrationScopeAuthority(request, vaultId),
    actionId: descriptor.actionId,
    blockIds,
    vaultId,
    hiddenDatastoreIds: findHiddenDatastores(vault.raw, reader),
    ...(!isAgent && { hiddenReason: KEPT_FROM_AI }),
    ...(descriptor.task === "summarize" && {
      perBlockContentCharBudget: UTILITY_TASKS.summarize.maxInputChars,
    }),
    loadBlocks: (ids) => loadBlocksForHydration(vault, ids),
    ...(descriptor.task && { readText: (block) => readFor(descriptor.task, readWholeText(vault, block)) }),
  });
}

/** A long text is summed up by its words. A translation keeps all of its addresses. */
function readFor(task: AugmentationDescriptor["task"], { text, isCut }: WholeText): WholeText {
  const room = { chars: UTILITY_TASKS.summarize.maxInputChars, tokens: LONGEST_SUMMARIZED_TOKENS };
  const isWhole = task !== "summarize" || takeWithin(text, room).length === text.length;
  return { text: isWhole ? text : shortenAddresses(text), isCut };
}

interface Writing {
  readonly signal: AbortSignal;
  /** What speaks against reading on in the same text. */
  readonly findObjection: () => Promise<string | undefined>;
  /** Missing where nothing is paid before. */
  readonly payment: PaidWork | EngineRefusal | undefined;
}

async function writeText(
  { actionId, task }: AugmentationDescriptor,
  { id, content: text, isTrimmed, resourceUri }: SelectedBlock,
  engine: TextEngine,
  { signal, findObjection, payment }: Writing,
): Promise<TextOutcome> {
  if (!task) {
    const missing = `Block ${id} requires a resource for action ${actionId} but resourceUri or resourcePath is missing`;
    return refuse(resourceUri ? NO_ENGINE : missing);
  }
  if (task === "translate" && isTrimmed) return refuse(PARTIAL_TRANSLATION);
  const request = { task, text, signal };
  if (task === "summarize") return engine.write(request);
  if (payment && "reason" in payment) return payment;
  const translate = (writer: TextEngine) => translateInPieces(request, writer, findObjection);
  return payment ? payment.write(translate) : translate(engine);
}

function toReturnedResult(sourceBlockId: number, outcome: TextOutcome): AugmentedBlockResult {
  const result = { sourceBlockId, augmentationBlockId: 0 };
  return outcome.ok
    ? { ...result, status: "created", outputText: outcome.text }
    : { ...result, status: "failed", reason: outcome.reason };
}
