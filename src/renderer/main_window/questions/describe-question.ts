import type { ApprovalFact, ApprovalPayload } from "../../../../shared/actions/approval-payload.ts";
import { listApprovalFacts } from "../../../../shared/actions/list-approval-facts.ts";
import type { PlanPreviewPayload } from "../../../../shared/actions/plan-preview.ts";
import type { AgentSettings } from "../../../../shared/agent/agent-settings.ts";
import type { SerializedContext } from "../../../../shared/agent/error-notification.ts";
import type { HITLRequest } from "../../../../shared/agent/hitl-request.ts";
import { getStaticModelInfo } from "../../../../shared/models/static-models.ts";
import { showHidden } from "../../../../shared/show-hidden.ts";
import { explainTool, inPeoplesWords, type Tool, toPlainName } from "../agents/describe-tool.ts";
import { countOf } from "../formats/numbers.ts";
import { nameProvider } from "../models/model-menu-options.ts";
import { describeSchedule, parseSchedule } from "../settings/schedules/schedule.ts";
import { MODEL_SERVICES } from "../settings/tokens/model-services.ts";
import { findMissingKey } from "./find-missing-key.ts";

export interface ShownFact {
  readonly label: string;
  readonly value: string;
  /** By which the main part knows the rest of it. */
  readonly cutFrom?: ApprovalFact;
}

export interface QuestionText {
  /** What would be done: "Open a web page". */
  readonly title: string;
  readonly explanation: string | undefined;
  readonly facts: readonly ShownFact[];
  /** Whether it can be undone. */
  readonly consequence?: string;
  readonly isGrave: boolean;
  /** Whether nothing says what exactly it concerns. */
  readonly isVague?: boolean;
}

const dollars = new Intl.NumberFormat(undefined, {
  style: "currency",
  currency: "USD",
  currencyDisplay: "narrowSymbol",
});

/** What somebody wants to do or to know, in words that help to decide. */
export function describeQuestion(question: HITLRequest, tools: readonly Tool[] = []): QuestionText {
  const { title, description, metadata, approvalData, costPreviewData, planPreviewData } = question;
  const { actionId } = metadata ?? {};
  const isAction = typeof actionId === "string";
  const missingKey = findMissingKey(question);
  if (missingKey) return describeMissingKey(missingKey);
  const tool = isAction ? tools.find(({ id }) => id === actionId) : undefined;
  const text = {
    title: isAction ? (tool?.forPeople?.name ?? toPlainName(title)) : inPlainWords(title),
    explanation: isAction && description ? explainTool(tool, description) : inPlainWords(description),
    facts: [],
    isGrave: false,
  };
  if (planPreviewData) return { ...text, ...describePlan(planPreviewData) };
  if (costPreviewData) {
    const { runTotalEstimate, confidence } = costPreviewData;
    return { ...text, facts: [{ label: "Cost", value: estimateCost(runTotalEstimate, confidence) }] };
  }
  if (!approvalData) return { ...text, isVague: isAction };
  const { action, summary, description: details } = approvalData;
  const facts = listApprovalFacts(approvalData)
    .filter(({ label, value }) => !LEFT_OUT.includes(label) && !LEFT_OUT.includes(`${label}: ${value}`))
    .map(tellFact);
  return {
    ...text,
    title: text.title || action,
    explanation:
      (summary && tool?.forPeople?.purpose) ??
      summary ??
      (details && details !== description ? details : text.explanation),
    facts,
    isVague: isAction && facts.length === 0,
    ...describeConsequence(approvalData),
  };
}

/** How assistants outside are quoted that only say that they ask something. */
const EMPTY_WORDS: readonly (readonly [RegExp, string])[] = [
  [/^The external runtime requested user input before continuing\.\s*/, ""],
  [/^External runtime requests user input$/, "A question for you"],
  [/^External runtime question (\d+ of \d+)$/, "Question $1"],
];

const inPlainWords = <Text extends string | undefined>(text: Text): Text =>
  EMPTY_WORDS.reduce((told, [pattern, words]) => told?.replace(pattern, words) as Text, text);

function describeMissingKey(serviceId: string): QuestionText {
  const service = MODEL_SERVICES.find(({ id }) => id === serviceId);
  return {
    title: service ? `${service.name} needs your key` : "No language model is set up",
    explanation: `Without ${service ? "a valid one" : "one"}, the assistant can’t go on.`,
    facts: [],
    isGrave: false,
  };
}

/** What the asker calls its own schedule, which itself tells more reliably, and what only programs go by. */
const LEFT_OUT: readonly string[] = [
  "Schedule: human readable",
  "Schedule: timezone: local",
  "Target type",
  "Confidence",
  "Workflow id",
  // Whatever it concerns is named as well.
  "Scope: thread",
  "Scope: all",
];

const LABELS: Readonly<Record<string, string>> = {
  "Datastore config: description": "Description",
  "Datastore config: name": "Name",
  "Datastore config: name prefix": "Beginning of its name",
  "Root path": "Folder",
  "Input: user query": "Question",
  "Schedule: timezone": "Time zone",
  Thread: "Conversation",
};

const VALUES: Readonly<Record<string, string>> = {
  "All agent threads in the active vault": "All conversations in this vault",
};

/** How a summary or translation says where the texts of entries go, and for how much. */
const DESTINATION = /^\d+ block\(s\) → ([\w-]+) \((?:\1:)?(.+)\)$/;
const PRICE = /^Network egress to [\w-]+; estimated cost ~(.+)\.$/;

function tellFact(fact: ApprovalFact): ShownFact {
  const { label, value, isCut } = fact;
  const [, provider, modelId = ""] = DESTINATION.exec(value) ?? [];
  if (label === "Concerns" && provider) {
    const model = getStaticModelInfo(modelId)?.displayName ?? modelId;
    return { label: "Goes to", value: `${nameProvider(provider)} (${model})` };
  }
  const [, price] = PRICE.exec(value) ?? [];
  if (label === "Effect" && price) return { label: "Cost", value: `about ${price}` };
  if (label !== "Schedule: cron expression") {
    return {
      label: LABELS[label] ?? inPeoplesWords(label),
      value: VALUES[value] ?? value,
      ...(isCut && { cutFrom: fact }),
    };
  }
  return { label: "When", value: parseSchedule(value) ? describeSchedule(value) : value };
}

function describeConsequence({
  sideEffectClass,
  reversibility,
  impact,
}: ApprovalPayload): Pick<QuestionText, "consequence" | "isGrave"> {
  const isGrave = sideEffectClass === "destructive";
  if (!sideEffectClass) return { isGrave };
  // What it does otherwise, such as sending something, stands among the facts.
  if (sideEffectClass === "read")
    return impact ? { isGrave } : { consequence: "This changes nothing.", isGrave };
  if (reversibility === "reversible") return { consequence: "This can be undone.", isGrave };
  if (reversibility === "auto-revert-attempt") {
    return { consequence: "Kestrune can try to undo this.", isGrave };
  }
  return { consequence: isGrave ? "This can’t be undone." : "Kestrune can’t undo this by itself.", isGrave };
}

function describePlan({ plan, hasCompensation }: PlanPreviewPayload): Partial<QuestionText> {
  const { affectsBlockCount, totalCostEstimate, confidence } = plan;
  return {
    facts: [
      { label: "Changes", value: countOf(affectsBlockCount, "entry", "entries") },
      ...(totalCostEstimate > 0
        ? [{ label: "Cost", value: estimateCost(totalCostEstimate, confidence) }]
        : []),
    ],
    consequence: hasCompensation ? "Kestrune can try to undo this." : "This can’t be undone.",
    isGrave: !hasCompensation,
  };
}

function estimateCost(costUsd: number, confidence: string): string {
  const cost = costUsd < 0.01 ? `less than ${dollars.format(0.01)}` : `about ${dollars.format(costUsd)}`;
  return confidence === "low" ? `${cost}, as a rough guess` : cost;
}

const OTHERS: Readonly<Record<SerializedContext["actorType"], string>> = {
  agent: "An agent",
  // Programs outside that were let in act in the user's name.
  user: "A program in your name",
  app: "Kestrune",
  plugin: "An extension",
};

/** Who asks. */
export function nameAsker(
  { actorId, actorType, actorName }: SerializedContext,
  agents: readonly AgentSettings[] = [],
): string {
  // Programs outside act in an agent's place, and only they have a name of their own.
  return showHidden(actorName ?? agents.find(({ id }) => id === actorId)?.name ?? OTHERS[actorType]);
}

/** Whether "always" would spare the user this question. It holds for one action of one project's agent. */
export function canAllowForGood(
  { type, requestedBy, metadata }: HITLRequest,
  agents: readonly AgentSettings[] = [],
  tools: readonly Tool[] = [],
): boolean {
  const asker = agents.find(({ id }) => id === requestedBy.actorId);
  const tool = tools.find(({ id }) => id === metadata?.actionId);
  // A program outside has the id of the agent in whose place it answers.
  if (metadata?.isFromOutside) return false;
  return type === "approval" && asker?.kind === "project" && tool?.canBeAllowedForGood === true;
}
