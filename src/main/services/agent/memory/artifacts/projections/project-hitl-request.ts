/*
 * Turns a request for a person's answer into an artifact after the assistant's answer it came up
 * in. A table keyed by request type supplies the label, fallback summary and a function that
 * describes the request data. Only a pending request is expanded, has high priority and offers the
 * accept and deny actions. A closed one shows when it was answered or expired.
 */
import type { HITLRequest, HITLRequestType } from "../../../../../../../shared/agent/hitl-request.ts";
import type {
  ThreadArtifact,
  ThreadArtifactAction,
} from "../../../../../../../shared/agent/thread-artifact.ts";
import { filledTextOf, type PlainRecord } from "../../../../../../../shared/values.ts";
import { summarizeRecordFields } from "../previews/describe-shape.ts";
import { truncateSummary } from "../previews/truncate-summary.ts";
import { toIsoTime } from "../to-iso-time.ts";

/**
 * What one type of request adds to the common artifact. The kind and label go to the accept
 * action, and the summary serves when the request has no description.
 */
interface Question {
  readonly kind: string;
  readonly label: string;
  readonly summary: string;
  /**
   * Returns what goes into the details as requestData. The entries pass on a summary of fields,
   * counts or single values rather than the whole request.
   */
  readonly describeData: (request: HITLRequest) => PlainRecord;
}

const APPROVAL_NEEDED = "Approval needed.";

const QUESTIONS: Readonly<Record<HITLRequestType, Question>> = {
  input: {
    kind: "provide_input",
    label: "Provide input",
    summary: APPROVAL_NEEDED,
    // The summary of fields tells form, not content: a default of "hunter2" arrives as type
    // "string" and length 7.
    describeData: ({ inputData }) => summarizeRecordFields(inputData),
  },
  selection: {
    kind: "choose_option",
    label: "Choose",
    summary: "Selection needed.",
    // Both defaults matter, since a selection request may come without selectionData. It then
    // shows multiple false and 0 options. The options themselves are only counted.
    describeData: ({ selectionData: { multiple = false, options } = {} }) => ({
      multiple,
      optionCount: lengthOf(options),
    }),
  },
  confirmation: {
    kind: "approve",
    label: "Confirm",
    summary: "Confirmation needed.",
    describeData: ({ confirmationData }) => summarizeRecordFields(confirmationData),
  },
  approval: {
    kind: "approve",
    label: "Approve",
    summary: APPROVAL_NEEDED,
    describeData: ({ approvalData }) => summarizeRecordFields(approvalData),
  },
  "cost-preview": {
    kind: "approve",
    label: "Approve cost",
    summary: "Cost approval needed.",
    describeData: ({ costPreviewData }) => summarizeRecordFields(costPreviewData),
  },
  "plan-preview": {
    kind: "approve",
    label: "Approve plan",
    summary: "Plan approval needed.",
    describeData: ({ planPreviewData }) => describePlan(planPreviewData),
  },
};

export function projectHITLRequest(threadId: string, request: HITLRequest): ThreadArtifact {
  const { id, type, status, title, description, createdAt, expiresAt } = request;
  const isPending = status === "pending";
  // The table covers the declared types, but a request can carry another one at run time. Without
  // the fallback, reading question.summary would then throw.
  const question = QUESTIONS[type] ?? describeUnknown(type);
  // Questions about actions are filed under the invocation. They belong to the answer during which they came up.
  const executionId = filledTextOf(request.metadata?.runExecutionId) ?? request.executionId;
  // Stays undefined for a pending request, and the spread below then leaves updatedAt out
  // altogether.
  const updatedAt = findClosingTime(request);
  return {
    id: `hitl:${id}`,
    threadId,
    kind: "hitl",
    severity: isPending ? "warning" : "info",
    status,
    title,
    summary: truncateSummary(description || (findInputSummary(request) ?? question.summary)),
    occurredAt: toIsoTime(createdAt),
    ...(updatedAt !== undefined && { updatedAt: toIsoTime(updatedAt) }),
    anchor: { type: "execution", position: "execution-after-assistant", executionId },
    source: { kind: "hitl_request", id, executionId, activityRef: executionId },
    actions: isPending ? answerActions(request, question) : [],
    details: { requestType: type, status, expiresAt, requestData: question.describeData(request) },
    display: { priority: isPending ? "high" : "normal", defaultExpanded: isPending },
  };
}

/**
 * The unknown type itself serves as kind and label, and the details repeat only the type, since
 * nothing is known of where its data lies.
 */
const describeUnknown = (type: string): Question => ({
  kind: type,
  label: type,
  summary: APPROVAL_NEEDED,
  describeData: () => ({ type }),
});

/**
 * Only input requests have a label to quote. Any other type, or a missing label, gives undefined,
 * so the question's fixed summary is used.
 */
function findInputSummary({ type, inputData }: HITLRequest): string | undefined {
  const label = type === "input" ? filledTextOf(inputData?.label) : undefined;
  return label && `Input needed: ${label}`;
}

/**
 * For an expired request the deadline itself counts as the closing time. A status other than these
 * two has none.
 */
function findClosingTime({ status, respondedAt, expiresAt }: HITLRequest): number | undefined {
  if (status === "responded") return respondedAt;
  return status === "expired" ? expiresAt : undefined;
}

function answerActions(
  { id, type, executionId }: HITLRequest,
  { kind, label }: Question,
): ThreadArtifactAction[] {
  // The payload carries the request's own executionId, which can differ from the run that the
  // anchor takes from the metadata.
  const payload = { requestId: id, executionId };
  // These types need a text or a choice, which the payload doesn't hold. Their accept action is
  // therefore shown disabled, while deny works without more input.
  const needsMoreThanYes = type === "input" || type === "selection";
  return [
    {
      id: `${id}:accept`,
      kind,
      label,
      variant: "primary",
      payload,
      ...(needsMoreThanYes && { disabled: true }),
    },
    { id: `${id}:deny`, kind: "deny", label: "Deny", variant: "ghost", payload },
  ];
}

/**
 * Spreading a missing plan gives an empty record, so a request without plan data shows stepCount 0
 * and an undefined confidence instead of throwing.
 */
function describePlan(data: HITLRequest["planPreviewData"]): PlainRecord {
  const plan: PlainRecord = { ...data?.plan };
  return { stepCount: lengthOf(plan.steps), confidence: plan.confidence };
}

const lengthOf = (list: unknown) => (Array.isArray(list) ? list.length : 0);
