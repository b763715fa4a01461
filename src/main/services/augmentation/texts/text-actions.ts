/*
 * Defines the actions that derive texts from blocks or keep a text handed back, and the work
 * descriptors through which the runtime does the deriving. An augment action gives its call and
 * the runtime to DerivedTexts.handleActionInvocation; the descriptor registered under its id leads
 * to DerivedTexts.derive. Summarizing has two ids, its own and that of the durable remote variant,
 * which share one augmentation descriptor. Promoting has no work descriptor here and goes straight
 * to DerivedTexts.
 */
import { MCP_WRITE_PRESET } from "../../../../../shared/actions/capability-presets.ts";
import type { ActionDefinition } from "../../action-registry/action-definition.ts";
import { defineAction } from "../../action-registry/define-action.ts";
import { summarizeInput } from "../../action-registry/summarize-input.ts";
import type { ActionWorkDescriptor } from "../../action-registry/work/action-work-descriptor.ts";
import type { ActionWorkRuntime } from "../../action-registry/work/action-work-runtime.ts";
import { readingScopeOf } from "../../reading-scope/reading-scope.ts";
import {
  AUGMENTATION_DESCRIPTORS,
  type AugmentationDescriptor,
  AugmentInputSchema,
  type AugmentOutput,
  AugmentOutputSchema,
  findAugmentationDescriptor,
  REMOTE_SUMMARIZE_DURABLE_WORK_ID,
  SUMMARIZE_ACTION_ID,
} from "./augment-actions.ts";
import type { DerivedTexts } from "./derived-texts.ts";
import { PromoteInputSchema, PromoteOutputSchema } from "./promote-records.ts";

export interface TextActionParts {
  /** What does the work is loaded when there is some. */
  readonly getTexts: () => Promise<DerivedTexts>;
  readonly workRuntime: ActionWorkRuntime;
}

/**
 * Building the definitions doesn't load DerivedTexts, as getTexts is first called when an action
 * runs or asks for approval. Call this only after the module has loaded: the actions use
 * withoutTexts, a constant that is set further down.
 */
export function createTextActions(parts: TextActionParts): ActionDefinition[] {
  const augmentActions = AUGMENTATION_DESCRIPTORS.map((descriptor) => createAugmentAction(descriptor, parts));
  return [...augmentActions, createRemoteSummarizeAction(parts), createPromoteAction(parts)];
}

/** Their actions have to be registered before. */
export function registerTextWork({ getTexts, workRuntime }: TextActionParts): void {
  // The summarize descriptor has to exist, or building its durable variant below would throw.
  const summarize = findAugmentationDescriptor(SUMMARIZE_ACTION_ID)!;
  const works = [
    ...AUGMENTATION_DESCRIPTORS.map((descriptor) => createAugmentWorkDescriptor(descriptor, getTexts)),
    createAugmentWorkDescriptor(summarize, getTexts, {
      forceDurable: true,
      workId: REMOTE_SUMMARIZE_DURABLE_WORK_ID,
    }),
  ];
  for (const work of works) {
    // What is registered already stays, so a second call with the same runtime changes nothing.
    if (!workRuntime.descriptors.has(work.actionId)) workRuntime.registerDescriptor(work);
  }
}

/** Translations are made in the background and kept, summaries at once and handed back. */
function createAugmentWorkDescriptor(
  descriptor: AugmentationDescriptor,
  getTexts: TextActionParts["getTexts"],
  { forceDurable = false, workId = descriptor.actionId } = {},
): ActionWorkDescriptor {
  const { task, entitySubtype, entityVariant } = descriptor;
  const isDurable = forceDurable || task === "translate";
  // Used only where the work isn't durable. The task "translate" gives "durable", another task
  // gives "model", and no task gives "adapter"; with forceDurable it is "durable" whatever the
  // task.
  const inlineMode = task ? "model" : "adapter";
  // The runtime knows the work by workId, which for the remote summary differs from the
  // descriptor's own actionId. Only durable work has a queuedValue, a list without blocks, since
  // nothing is written at that point.
  return {
    actionId: workId,
    executionMode: isDurable ? "durable" : inlineMode,
    persistenceMode: isDurable ? "durable-job" : "return-only",
    resultSinks: [{ type: "return" }],
    ...(isDurable && { queuedValue: () => ({ augmentedBlocks: [] }) }),
    cancellable: true,
    metadata: { entitySubtype, entityVariant },
    // Passes on the same isDurable that set the modes above, so that derive and the runtime agree
    // on how the work is done.
    handler: async (request) => (await getTexts()).derive(request, descriptor, isDurable),
  };
}

function createAugmentAction(
  { actionId, name, description, forPeople, tags, task }: AugmentationDescriptor,
  { getTexts, workRuntime }: TextActionParts,
): ActionDefinition {
  // The preset is spread first, so a field named below wins over the preset's.
  return defineAction({
    ...MCP_WRITE_PRESET,
    id: actionId as `augment.${string}`,
    name,
    description,
    forPeople,
    domain: "augment",
    inputSchema: AugmentInputSchema,
    outputSchema: AugmentOutputSchema,
    vaultScoped: true,
    hitl: { agent: "required" },
    longRunning: true,
    idempotent: true,
    // Nobody is offered what nothing can do yet.
    agentExposable: task !== undefined,
    tags: ["augmentation", "block-processing", ...tags],
    execute: async (input, context) =>
      (await getTexts()).handleActionInvocation(input, context, actionId, workRuntime),
    buildApprovalPayload: async (input, invocation) => {
      const vaultId = invocation.ctx.environment.activeVaultId;
      // A reading scope needs a vault. With none open, both the vault and the reader are passed on
      // as undefined.
      const reader = vaultId ? readingScopeOf(invocation, vaultId) : undefined;
      return (await getTexts()).describeEgress(input, actionId, vaultId, reader);
    },
    sanitizeOutputForReceipt: withoutTexts,
  });
}

function createRemoteSummarizeAction({ getTexts, workRuntime }: TextActionParts): ActionDefinition {
  return defineAction({
    id: REMOTE_SUMMARIZE_DURABLE_WORK_ID,
    name: "Summarize Block (Remote · Durable)",
    description:
      "Internal durable variant of augment.summarize used only when the remote engine is selected. Not externally invocable; the in-app summarize action reroutes here so a remote summary runs as a non-blocking background job and persists its derived block.",
    domain: "augment",
    inputSchema: AugmentInputSchema,
    outputSchema: AugmentOutputSchema,
    vaultScoped: true,
    longRunning: true,
    idempotent: true,
    surfaces: ["internal"],
    agentExposable: false,
    sideEffectClass: "write",
    tags: ["augmentation", "block-processing", "internal"],
    execute: async (input, context) => {
      // The flag comes after the caller's options, so { persistDerived: false } becomes true here.
      // A background job has nobody waiting for its text, which would be lost if it weren't kept.
      // The input itself stays unchanged.
      const persisting = { ...input, options: { ...input.options, persistDerived: true } };
      const texts = await getTexts();
      return texts.handleActionInvocation(persisting, context, REMOTE_SUMMARIZE_DURABLE_WORK_ID, workRuntime);
    },
    sanitizeOutputForReceipt: withoutTexts,
  });
}

/** What was derived from an entry goes with its source, which receipts and events outlive. */
const withoutTexts = ({ augmentedBlocks, ...output }: AugmentOutput): AugmentOutput => ({
  ...output,
  augmentedBlocks: augmentedBlocks.map(({ outputText, ...block }) => block),
});

function createPromoteAction({ getTexts }: TextActionParts): ActionDefinition {
  return defineAction({
    ...MCP_WRITE_PRESET,
    id: "augment.promote",
    name: "Promote Augmentation Result",
    description: "Keep a text that an augment action has handed back, as one that belongs to its block.",
    forPeople: {
      name: "Keep what was written about an entry",
      purpose: "Store a summary or translation beside your entries",
      deed: "Given a text of its own",
    },
    domain: "augment",
    inputSchema: PromoteInputSchema,
    outputSchema: PromoteOutputSchema,
    vaultScoped: true,
    longRunning: false,
    idempotent: true,
    hitl: { agent: "required" },
    tags: ["augmentation", "promote", "write"],
    execute: async (input, invocation) => (await getTexts()).promote(input, invocation),
    buildApprovalPayload: async (input, invocation) => {
      // If this throws, no payload is built, and the caller gets the error instead of a request
      // for approval.
      await (await getTexts()).checkPromotion(input, invocation);
      return { action: "Promote Augmentation Result", inputSummary: summarizeInput(input) };
    },
    // Here the text comes in with the input and isn't part of the output, so it is the input that
    // has to lose it; the block and action ids remain.
    sanitizeInputForReceipt: ({ outputText, ...input }) => input,
  });
}
